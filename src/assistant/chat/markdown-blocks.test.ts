import { expect, test } from 'vitest';
import { createPageCutter, splitMarkdownBlocks } from './markdown-blocks.ts';

const texts = {
  'two paragraphs': ['One\nline', 'Two'],
  'code with empty lines': ['Before', '```js\na\n\nb\n```', 'After'],
  'code that has not ended yet': ['Before', '```\na\n\nb'],
  'a formula': ['$$\na\n\nb\n$$', 'After'],
  'a list with room between its items': ['1. One\n\n2. Two\n\n   More of it', 'After'],
};

test.each(Object.entries(texts))('%s', (_name, blocks) => {
  expect(splitMarkdownBlocks(`\n\n${blocks.join('\n\n')}`).map((block) => block.trim())).toEqual(
    blocks,
  );
});

test('while a text grows, what was cut from it stays, and nothing of it is lost', () => {
  const text = Object.values(texts).flat().join('\n\n').repeat(9);
  const cut = createPageCutter();
  let before = cut('');
  for (let length = 0; length <= text.length; length += 7) {
    const pages = cut(text.slice(0, length));
    for (const [index, page] of before.slice(0, -1).entries()) expect(pages[index]).toBe(page);
    expect(pages.flat().join('\n')).toBe(text.slice(0, length));
    before = pages;
  }
  expect(before.length).toBeGreaterThan(3);
  expect(cut('Another').flat()).toEqual(['Another']);
});
