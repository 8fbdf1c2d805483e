export type Range = readonly [start: number, end: number];

/** A list in brackets whose items are separated by commas, as positions in the text. */
export interface CommaList {
  inner: Range;
  items: readonly Range[];
}

/** Replaces a part of the text. The replacement gets the same line ends as the text. */
export function replaceRange(text: string, start: number, end: number, instead = '') {
  const [lineEnd] = /\r?\n/.exec(text) ?? ['\n'];
  return text.slice(0, start) + instead.replaceAll('\n', lineEnd) + text.slice(end);
}

/**
 * Matches what may stand between two items: blanks, comments and commas. A comma inside a comment
 * doesn't count.
 */
const BETWEEN = /\s+|,|\/\/.*|#.*|\/\*[\s\S]*?\*\//gy;

/** The position of the comma that follows an item, or nothing when there is none. */
function findComma(text: string, from: number) {
  const [comma] = [...text.slice(from).matchAll(BETWEEN)].filter(([part]) => part === ',');
  return comma && from + comma.index;
}

/** Matches the comments between an item and the end of its line, which belong to that item. */
const REMARKS = /^(?:[^\S\r\n]*(?:\/\/.*|#.*|\/\*.*?\*\/))+(?=[^\S\r\n]*(?:\r?\n|$))/;

/** Adds an item at the end of the list, on its own line if the other items have their own lines. */
export function addItem(
  text: string,
  { inner: [start, end], items }: CommaList,
  item: string,
  { own, outer }: { own: string; outer: string },
) {
  const [first, last] = [items[0], items.at(-1)];
  if (!first || !last) {
    const remarks = text.slice(start, end).trimEnd();
    if (!remarks) return replaceRange(text, start, end, `\n${own}${item}\n${outer}`);
    const behind = start + remarks.length;
    return replaceRange(text, behind, behind, `\n${own}${item}`);
  }
  const comma = findComma(text, last[1]);
  const from = comma === undefined ? last[1] : comma + 1;
  const [remarks = ''] = REMARKS.exec(text.slice(from, end)) ?? [];
  const behind = from + remarks.length;
  const hasLines = remarks || text.slice(start, first[0]).includes('\n');
  const added = (hasLines ? `\n${own}` : ' ') + item;
  if (comma !== undefined) return replaceRange(text, behind, behind, `${added},`);
  return replaceRange(replaceRange(text, behind, behind, added), last[1], last[1], ',');
}

export function removeItem(text: string, { inner, items }: CommaList, index: number): string {
  const [start, end] = items[index]!;
  const comma = findComma(text, end);
  if (comma !== undefined) {
    const left = replaceRange(text, comma, comma + 1);
    return cutItem(left, [inner[0], inner[1] - 1], items[index - 1], [start, end]);
  }
  const before = items[index - 1];
  const left = cutItem(text, inner, before, [start, end]);
  const earlier = before && findComma(text, before[1]);
  return earlier === undefined ? left : replaceRange(left, earlier, earlier + 1);
}

/** Removes the item with the blanks before it, and its line if nothing else is on it. */
function cutItem(text: string, inner: Range, before: Range | undefined, [start, end]: Range) {
  const isAlone = !(text.slice(inner[0], start) + text.slice(end, inner[1])).trim();
  if (isAlone) return replaceRange(text, ...inner);
  const space = text.slice(before?.[1] ?? inner[0], start);
  const [lead = ''] = /(?:\r?\n)?[^\S\r\n]*$/.exec(space) ?? [];
  // After a line comment the line end must stay, or the text that follows would become part of the
  // comment.
  const parts = [...space.matchAll(BETWEEN)].map(([part]) => part.trim()).filter(Boolean);
  const isRemarked = /^(?:\/\/|#)/.test(parts.at(-1) ?? '');
  const endsLine = /^[^\S\r\n]*(?:\r?\n|$)/.test(text.slice(end));
  return replaceRange(text, isRemarked && !endsLine ? start : start - lead.length, end);
}
