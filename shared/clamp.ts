export const clamp = (value: number, least: number, most: number) =>
  Math.min(Math.max(value, least), most);

/** A stored index into a list that may have become shorter; a missing one is the first. */
export const clampIndex = (index: number | undefined, length: number) =>
  clamp(index ?? 0, 0, Math.max(0, length - 1));
