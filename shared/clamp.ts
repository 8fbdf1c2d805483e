export const clamp = (value: number, least: number, most: number) =>
  Math.min(Math.max(value, least), most);

/**
 * An index that is inside the list, for a stored index whose list may have become shorter.
 * Undefined becomes 0.
 */
export const clampIndex = (index: number | undefined, length: number) =>
  clamp(index ?? 0, 0, Math.max(0, length - 1));
