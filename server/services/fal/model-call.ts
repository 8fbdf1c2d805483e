/** One request to fal: which of its endpoints, and what is sent there. */
export interface FalModelCall {
  endpoint: string;
  /** Fields without a value are not sent. */
  input: Record<string, unknown>;
}

/** The setting when fal knows it, else what fal gets instead. Upper and lower case differ. */
export function accepted<Otherwise>(
  setting: string | undefined,
  known: readonly string[],
  otherwise: Otherwise,
) {
  const value = String(setting ?? '').trim();
  return known.includes(value) ? value : otherwise;
}

export const lower = (setting: string | undefined) => String(setting ?? '').toLowerCase();
export const upper = (setting: string | undefined) => String(setting ?? '').toUpperCase();
