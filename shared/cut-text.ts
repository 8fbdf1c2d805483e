/** The first characters of a text. A character that takes two code units is never cut in half. */
export const cutText = (text: string, length: number) =>
  text.slice(0, length).replace(/[\uD800-\uDBFF]$/, '');

/** The same, measured in bytes, since file systems limit the length of names in bytes. */
export function cutToBytes(text: string, bytes: number) {
  const beginning = new TextEncoder().encode(text).subarray(0, bytes);
  return new TextDecoder().decode(beginning).replace(/\uFFFD$/, '');
}
