export type Fields = Record<string, unknown>;

/** What came from outside, to be read field by field; anything but an object has none. */
export const fieldsOf = (value: unknown): Fields =>
  value && typeof value === 'object' ? (value as Fields) : {};
