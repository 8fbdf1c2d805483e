export type Range = readonly [start: number, end: number];

/** What stands between two brackets, separated by commas. */
export interface CommaList {
  inner: Range;
  items: readonly Range[];
}

export const cut = (text: string, start: number, end: number, instead = '') =>
  text.slice(0, start) + instead + text.slice(end);

const COMMA = /(?:\s|\/\/[^\n]*|#[^\n]*|\/\*[\s\S]*?\*\/)*,/y;

/** Where the comma ends that follows; nothing when another item or the bracket does. */
function findComma(text: string, from: number) {
  COMMA.lastIndex = from;
  return COMMA.test(text) ? COMMA.lastIndex : undefined;
}

/** Comments that stand behind an item belong to it. */
function endOfRemark(text: string, from: number, limit: number) {
  const rest = /^[^\S\n]*(?:\/\/|#|\/\*[^\n]*\*\/[^\S\n]*(?=\n))[^\n]*/.exec(
    text.slice(from, limit),
  );
  return from + (rest?.[0].length ?? 0);
}

/** Adds an item at the end, on a line of its own where the others have theirs. */
export function addItem(
  text: string,
  { inner: [start, end], items }: CommaList,
  item: string,
  { own, outer }: { own: string; outer: string },
) {
  const [first, last] = [items[0], items.at(-1)];
  if (!first || !last) {
    return cut(text, start, end, `${text.slice(start, end).trimEnd()}\n${own}${item}\n${outer}`);
  }
  const space = text.slice(start, first[0]).includes('\n') ? `\n${own}` : ' ';
  const afterComma = findComma(text, last[1]);
  const behind = endOfRemark(text, afterComma ?? last[1], end);
  if (afterComma !== undefined) return cut(text, behind, behind, `${space}${item},`);
  return cut(cut(text, behind, behind, `${space}${item}`), last[1], last[1], ',');
}

export function removeItem(text: string, { inner, items }: CommaList, index: number) {
  const [start, end] = items[index]!;
  const from = text.slice(0, start).trimEnd().length;
  const afterComma = findComma(text, end);
  if (afterComma !== undefined) return cut(text, from, afterComma);
  const before = items[index - 1];
  if (!before) {
    const rest = text.slice(inner[0], from) + text.slice(end, inner[1]);
    return rest.trim() ? cut(text, from, end) : cut(text, inner[0], inner[1]);
  }
  const comma = findComma(text, before[1])!;
  return cut(cut(text, from, end), comma - 1, comma);
}
