const FENCE = /^ {0,3}(`{3,}|~{3,}|\$\$(?!.*\$\$))/;
const LIST_ITEM = /^ {0,3}(?:[-+*]|\d{1,9}[.)])\s/;
const INDENTED = /^(?: {2,}|\t)\S/;

/**
 * Splits markdown into blocks that can be drawn independently. Joined by line breaks, they give the text
 * again.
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

/**
 * Whether this line begins a new block. A list goes on after an empty line, and so does indented text.
 */
function hasEnded(block: readonly string[], line: string) {
  const first = block.find((each) => each.trim());
  if (first === undefined) return false;
  return !LIST_ITEM.test(first) || !(LIST_ITEM.test(line) || INDENTED.test(line));
}

const PAGE_LENGTH = 16;

/**
 * Groups the blocks of a growing text into pages. All pages but the last stay the same objects, so that
 * a new word takes no longer in a long answer than in a short one.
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
const MOST_MARKS = 1000;
const MOST_COLUMNS = 100;
const LONGEST_LINE = 20_000;
/**
 * The limit for lines, levels of lists and table cells together: 800 table rows with eight columns, or
 * 2,500 list items.
 */
const MOST_PARTS = 8000;

/**
 * Whether drawing the block would block the window for seconds or crash it. A confused model may write
 * such text, for example forty nested lists.
 */
export function isTooComplexToDraw(block: string) {
  const text = afterCode(block);
  if ((text.match(/[*_~]+|\[/g)?.length ?? 0) > MOST_MARKS) return true;
  let parts = 0;
  let widest = 0;
  return text.split('\n').some((line) => {
    const [lead = ''] = /^(?:[\s>]|[-+*](?=\s)|\d+[.)](?=\s))*/.exec(line) ?? [];
    const levels = lead.replace(/\s+/g, ' ').split(/[>\s]/).length;
    const columns = line.split('|').length;
    // All rows of a table get as many cells as its widest row.
    widest = Math.max(widest, columns);
    parts += Math.max(levels, lead.length / 2) + widest;
    return (
      levels > MOST_NESTED ||
      (lead.length > 2 * MOST_NESTED && lead.trim() !== '') ||
      columns > MOST_COLUMNS ||
      line.length > LONGEST_LINE ||
      parts > MOST_PARTS
    );
  });
}

const CODE = /^(?:\s*\n)? {0,3}(?:(`{3,})[^`\n]*|(~{3,}).*)(?:\n|$)/;

/** The text after a code block. Code itself is drawn quickly, whatever it looks like. */
function afterCode(block: string) {
  const [opening, ticks, tildes] = CODE.exec(block) ?? [];
  if (opening === undefined) return block;
  const code = block.slice(opening.length);
  const end = new RegExp(`^ {0,3}${ticks ?? tildes}[\`~]*\\s*$`, 'm').exec(code);
  return end ? code.slice(end.index + end[0].length) : '';
}

const DEFINITION = /\\(?:[gex]?def|(?:future)?let|(?:re)?newcommand|providecommand)\b/;
const MOST_CELLS = 400;

/**
 * Whether the block has a formula that can be drawn quickly. Long ones take seconds, and those that
 * define others may never end.
 */
export const hasDrawableFormula = (block: string) =>
  block.includes('$$') &&
  block.length < 2500 &&
  !DEFINITION.test(block) &&
  block.split(/&|\\\\/).length <= MOST_CELLS;
