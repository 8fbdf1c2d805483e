/** The message for a successful order with missing results. Undefined if none is missing. */
export const describeMissingResults = (came: number, ordered: number, reason?: string) =>
  came > 0 && came < ordered
    ? [`${came} of ${ordered} results came.`, reason].filter(Boolean).join(' ')
    : undefined;
