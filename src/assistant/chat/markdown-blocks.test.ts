/*
 * Checks the markdown helpers of the chat: cutting a text into blocks, gathering blocks into
 * pages, marking formulas and refusing what is too heavy to draw. The tables hold inputs with
 * their expected results, and the sample texts serve both the splitting and the paging test.
 */
import { expect, test } from 'vitest';
import { markFormulas } from './formulas.ts';
import { createPageCutter, isTooComplexToDraw, splitMarkdownBlocks } from './markdown-blocks.ts';

const texts = {
  'two paragraphs': ['One\nline', 'Two'],
  'code with empty lines': ['Before', '```js\na\n\nb\n```', 'After'],
  'code that has not ended yet': ['Before', '```\na\n\nb'],
  'a formula': ['$$\na\n\nb\n$$', 'After'],
  'a formula in one line': ['$$a$$', 'After'],
  'a list with room between its items': ['1. One\n\n2. Two\n\n   More of it', 'After'],
};

test.each(Object.entries(texts))('%s', (_name, blocks) => {
  // The two leading empty lines stay in the first block, so blocks are compared without outer
  // whitespace.
  expect(splitMarkdownBlocks(`\n\n${blocks.join('\n\n')}`).map((block) => block.trim())).toEqual(
    blocks,
  );
});

test('while a text grows, what was cut from it stays, and nothing of it is lost', () => {
  const text = Object.values(texts).flat().join('\n\n').repeat(9);
  const cut = createPageCutter();
  let before = cut('');
  // Steps of seven letters also stop inside lines and code fences. The last page is left out of
  // the identity check, since each call builds it anew.
  for (let length = 0; length <= text.length; length += 7) {
    const pages = cut(text.slice(0, length));
    for (const [index, page] of before.slice(0, -1).entries()) expect(pages[index]).toBe(page);
    expect(pages.flat().join('\n')).toBe(text.slice(0, length));
    before = pages;
  }
  expect(before.length).toBeGreaterThan(3);
  expect(cut('Another').flat()).toEqual(['Another']);
});

// A row with undefined takes the default, so its text has to come back unchanged.
test.each([
  ['It is $E = mc^2$, so $x$ grows.', 'It is $$E = mc^2$$, so $$x$$ grows.'],
  ['From $5 to $6, or $5-$10, or 3$ and 4$', undefined],
  ['`$a_b$` and $HOME/$USER', undefined],
  ['```sh\necho $a_b$\n```', undefined],
  ['$$a^2$$', undefined],
])('formulas in %s', (text, marked = text) => {
  expect(markFormulas(text)).toBe(marked);
});

/**
 * Each row splits into one cell more than its columns: 8 columns count 9 cells and 1 level, so 602
 * lines give 6,020 parts, below the limit of 8,000.
 */
const rows = (columns: number, count: number) =>
  ['|a'.repeat(columns), '|-'.repeat(columns), ...Array(count).fill('|a'.repeat(columns))].join(
    '\n',
  );
const quotes = '>'.repeat(4000);

test.each([
  ['a long table', rows(8, 600), false],
  ['a long list', '- **One** and `two` words\n'.repeat(400), false],
  ['code, whatever it holds', `\`\`\`\n${quotes}\n${'|a'.repeat(900)}\n\`\`\``, false],
  ['what follows code', `\`\`\`\na\n\`\`\`\n${quotes}`, true],
  ['what only looks like code', `\`\`\` a\`\n${quotes}`, true],
  ['what follows a formula', `$$a$$\n${quotes}`, true],
  ['a wide table of empty rows', `${rows(99, 1)}\n${'|\n'.repeat(5000)}`, true],
  ['thousands of headings', 'a\n=\n'.repeat(5000), true],
  ['links in links', `${'['.repeat(4000)}a${'](b)'.repeat(4000)}`, true],
  ['a word that never ends', 'rain '.repeat(100_000), true],
])('%s', (_name, block, isBeyond) => {
  expect(isTooComplexToDraw(block)).toBe(isBeyond);
});
