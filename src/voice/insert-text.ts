/** Inserts dictated text at the cursor, with spaces between it and the words around it. */
export function insertTextAtCursor(value: string, cursor: number, text: string) {
  const words = joinWords(text);
  const at = Math.min(Math.max(cursor, 0), value.length);
  if (!words) return { value, cursor: at };
  const [before, after] = [value.slice(0, at), value.slice(at)];
  const start = before + (/\S$/.test(before) ? ' ' : '') + words;
  return { value: start + (/^\S/.test(after) ? ' ' : '') + after, cursor: start.length };
}

export const joinWords = (text: string) => text.trim().replace(/\s+/g, ' ');

/**
 * The new place of a cursor after the text was changed by code, so that it stays beside the same words.
 */
export function followCursor(before: string, after: string, cursor: number) {
  const shorter = Math.min(before.length, after.length);
  let start = 0;
  while (start < shorter && before[start] === after[start]) start++;
  if (cursor <= start) return cursor;
  let end = 0;
  while (end < shorter - start && before.at(-1 - end) === after.at(-1 - end)) end++;
  return after.length - Math.min(end, before.length - cursor);
}
