/**
 * A duration in milliseconds from an environment variable. An invalid value is ignored, because it
 * would end every wait at once.
 */
export function durationFromEnvironment(setting: string, otherwise: number, least = 0) {
  const ms = Number(process.env[setting]?.trim() || otherwise);
  return Math.max(least, Number.isFinite(ms) ? ms : otherwise);
}
