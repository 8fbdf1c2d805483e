/** The beginning of a text, without half of a sign at its end. */
export const cutText = (text: string, length: number) =>
  text.slice(0, length).replace(/[\uD800-\uDBFF]$/, '');

/** The same by bytes, as file systems count the names of files. */
export function cutToBytes(text: string, bytes: number) {
  const beginning = new TextEncoder().encode(text).subarray(0, bytes);
  return new TextDecoder().decode(beginning).replace(/\uFFFD$/, '');
}
