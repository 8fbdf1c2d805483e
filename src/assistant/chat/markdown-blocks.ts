const FENCE = /^ {0,3}(`{3,}|~{3,}|\$\$)/;
const LIST_ITEM = /^ {0,3}(?:[-+*]|\d{1,9}[.)])\s/;
const INDENTED = /^(?: {2,}|\t)\S/;

/**
 * Cuts a text where a new piece of markdown begins that has nothing to do with the one before. Joined by
 * line breaks, the blocks are the text again.
 */
export function splitMarkdownBlocks(text: string) {
  const blocks: string[] = [];
  let block: string[] = [];
  let fence = '';
  let wasEmpty = false;
  for (const line of text.split('\n')) {
    const isEmpty = line.trim() === '';
    if (!fence && wasEmpty && !isEmpty && hasEnded(block, line)) {
      blocks.push(block.join('\n'));
      block = [];
    }
    const mark = FENCE.exec(line)?.[1];
    if (mark && !fence) fence = mark;
    else if (fence && line.trim().startsWith(fence)) fence = '';
    block.push(line);
    wasEmpty = isEmpty;
  }
  return [...blocks, block.join('\n')];
}

/** Lists go on after an empty line, and so does what stands further in. */
function hasEnded(block: readonly string[], line: string) {
  const first = block.find((each) => each.trim());
  if (first === undefined) return false;
  return !LIST_ITEM.test(first) || !(LIST_ITEM.test(line) || INDENTED.test(line));
}

const PAGE_LENGTH = 16;

/**
 * Cuts a text that grows into pages of a few blocks. All but the last page stay the very same, so that
 * a word costs no more at the end of a book than at its beginning.
 */
export function createPageCutter() {
  let pages: readonly (readonly string[])[] = [];
  let settled = '';
  return (text: string) => {
    if (!text.startsWith(settled)) {
      pages = [];
      settled = '';
    }
    const blocks = splitMarkdownBlocks(text.slice(settled.length));
    while (blocks.length > PAGE_LENGTH) {
      const page = blocks.splice(0, PAGE_LENGTH);
      pages = [...pages, page];
      settled += `${page.join('\n')}\n`;
    }
    return [...pages, blocks];
  };
}

const MOST_NESTED = 40;
const MOST_MARKS = 400;
const MOST_COLUMNS = 100;

/**
 * Whether a block is built so that drawing it would keep the window busy for seconds or end it: no person
 * reads a list in a list in a list, forty times over, but a model that lost its way may write one.
 */
export function isBeyondReading(block: string) {
  if (FENCE.test(block.trimStart())) return false;
  if ((block.match(/[*_~]+/g)?.length ?? 0) > MOST_MARKS) return true;
  return block.split('\n').some((line) => {
    const [lead = ''] = /^(?:[\s>]|[-+*](?=\s)|\d+[.)](?=\s))*/.exec(line) ?? [];
    const levels = lead.replace(/\s+/g, ' ').split(/[>\s]/).length;
    return (
      levels > MOST_NESTED ||
      (lead.length > 2 * MOST_NESTED && lead.trim() !== '') ||
      line.split('|').length > MOST_COLUMNS
    );
  });
}

const DEFINITION = /\\(?:[gex]?def|(?:future)?let|(?:re)?newcommand|providecommand)\b/;

/** Formulas that define others can grow without end, and very long ones take seconds. */
export const hasDrawableFormula = (block: string) =>
  block.includes('$$') && block.length < 2500 && !DEFINITION.test(block);
