/**
 * The longest time without an answer from the model, before its first event and after it. 0 or less
 * means no limit.
 */
export interface SilenceLimits {
  firstEventMs: number;
  idleMs: number;
}

export const readSilenceLimits = (environment: NodeJS.ProcessEnv): SilenceLimits => ({
  firstEventMs: numberOf(environment.NEW_AGENT_MODEL_FIRST_EVENT_TIMEOUT_MS, 90_000),
  idleMs: numberOf(environment.NEW_AGENT_MODEL_STREAM_IDLE_TIMEOUT_MS, 45_000),
});

const numberOf = (setting: string | undefined, usual: number) =>
  setting?.trim() && Number.isFinite(Number(setting)) ? Number(setting) : usual;
