export type Range = readonly [start: number, end: number];

/** What stands between two brackets, separated by commas. */
export interface CommaList {
  inner: Range;
  items: readonly Range[];
}

/** What is put in instead gets the text's own ends of lines. */
export function cut(text: string, start: number, end: number, instead = '') {
  const [lineEnd] = /\r?\n/.exec(text) ?? ['\n'];
  return text.slice(0, start) + instead.replaceAll('\n', lineEnd) + text.slice(end);
}

/** Around the items stand only blanks, remarks and commas. A comma may stand in a remark too. */
const BETWEEN = /\s+|,|\/\/.*|#.*|\/\*[\s\S]*?\*\//gy;

/** Where the comma stands that follows; nothing when another item or the bracket does. */
function findComma(text: string, from: number) {
  const [comma] = [...text.slice(from).matchAll(BETWEEN)].filter(([part]) => part === ',');
  return comma && from + comma.index;
}

/** Remarks between an item and the end of its line belong to it. */
const REMARKS = /^(?:[^\S\r\n]*(?:\/\/.*|#.*|\/\*.*?\*\/))+(?=[^\S\r\n]*(?:\r?\n|$))/;

/** Adds an item at the end, on a line of its own where the others have theirs. */
export function addItem(
  text: string,
  { inner: [start, end], items }: CommaList,
  item: string,
  { own, outer }: { own: string; outer: string },
) {
  const [first, last] = [items[0], items.at(-1)];
  if (!first || !last) {
    const remarks = text.slice(start, end).trimEnd();
    if (!remarks) return cut(text, start, end, `\n${own}${item}\n${outer}`);
    const behind = start + remarks.length;
    return cut(text, behind, behind, `\n${own}${item}`);
  }
  const comma = findComma(text, last[1]);
  const from = comma === undefined ? last[1] : comma + 1;
  const [remarks = ''] = REMARKS.exec(text.slice(from, end)) ?? [];
  const behind = from + remarks.length;
  const hasLines = remarks || text.slice(start, first[0]).includes('\n');
  const added = (hasLines ? `\n${own}` : ' ') + item;
  if (comma !== undefined) return cut(text, behind, behind, `${added},`);
  return cut(cut(text, behind, behind, added), last[1], last[1], ',');
}

export function removeItem(text: string, { inner, items }: CommaList, index: number): string {
  const [start, end] = items[index]!;
  const comma = findComma(text, end);
  if (comma !== undefined) {
    const left = cut(text, comma, comma + 1);
    return cutItem(left, [inner[0], inner[1] - 1], items[index - 1], [start, end]);
  }
  const before = items[index - 1];
  const left = cutItem(text, inner, before, [start, end]);
  const earlier = before && findComma(text, before[1]);
  return earlier === undefined ? left : cut(left, earlier, earlier + 1);
}

/** Takes the item out with the blanks before it, and its line with it. */
function cutItem(text: string, inner: Range, before: Range | undefined, [start, end]: Range) {
  const isAlone = !(text.slice(inner[0], start) + text.slice(end, inner[1])).trim();
  if (isAlone) return cut(text, ...inner);
  const space = text.slice(before?.[1] ?? inner[0], start);
  const [lead = ''] = /(?:\r?\n)?[^\S\r\n]*$/.exec(space) ?? [];
  // A remark goes on to the end of its line, so what follows must not come into that.
  const parts = [...space.matchAll(BETWEEN)].map(([part]) => part.trim()).filter(Boolean);
  const isRemarked = /^(?:\/\/|#)/.test(parts.at(-1) ?? '');
  const endsLine = /^[^\S\r\n]*(?:\r?\n|$)/.test(text.slice(end));
  return cut(text, isRemarked && !endsLine ? start : start - lead.length, end);
}
