/** The beginning of a text, without half of a sign at its end. */
export const cutText = (text: string, length: number) =>
  text.slice(0, length).replace(/[\uD800-\uDBFF]$/, '');
