/** A length of time from the environment; anything but a number there would end every wait at once. */
export function msFrom(setting: string, otherwise: number, least = 0) {
  const ms = Number(process.env[setting]?.trim() || otherwise);
  return Math.max(least, Number.isFinite(ms) ? ms : otherwise);
}
