/** One request to fal: the endpoint and its input. */
export interface FalModelCall {
  endpoint: string;
  /** The input's fields. Undefined ones are not sent. */
  input: Record<string, unknown>;
}

/**
 * The setting if it is one of the known values, else the given replacement. Upper and lower case
 * are different.
 */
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
