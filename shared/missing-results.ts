/** What an order that ended well still lacks; nothing when all of it came. */
export const describeMissingResults = (came: number, ordered: number, reason?: string) =>
  came > 0 && came < ordered
    ? [`${came} of ${ordered} results came.`, reason].filter(Boolean).join(' ')
    : undefined;
