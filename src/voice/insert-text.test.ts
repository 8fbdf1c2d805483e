/*
 * Checks where dictated words land in a text and where the cursor goes when the text changes
 * around it. In the expected texts "|" stands for the cursor, so one string shows both the text
 * and the position.
 */
import { expect, test } from 'vitest';
import { followCursor, insertTextAtCursor } from './insert-text.ts';

// Cursors outside the text are clamped: 99 becomes 6 in "A fox " and -1 becomes 0. A line break
// beside the cursor counts as a blank, so none is added there.
test.each([
  { value: 'ab', text: 'two  words', result: 'a two words| b', cursor: 1 },
  { value: 'A fox', text: ' in \n the  snow ', result: 'A fox in the snow|', cursor: 5 },
  { value: 'A fox ', text: 'runs', result: 'A fox runs|', cursor: 99 },
  { value: 'A\n\nfox', text: 'red', result: 'A\nred|\nfox', cursor: 2 },
  { value: 'fox', text: 'A', result: 'A| fox', cursor: -1 },
  { value: 'A fox', text: ' \n', result: 'A fox|', cursor: 9 },
])('"$text" into "$value" gives "$result"', ({ value, text, result, cursor }) => {
  const inserted = insertTextAtCursor(value, cursor, text);
  expect(
    `${inserted.value.slice(0, inserted.cursor)}|${inserted.value.slice(inserted.cursor)}`,
  ).toBe(result);
});

// In "A r|ed fox" the cursor is inside the replaced word. Only " fox" is common to both ends, so
// it lands 4 characters before the end: 10 - 4 = 6.
test.each([
  { change: 'words before it', before: 'A fox| runs', after: 'A red fox| runs' },
  { change: 'words after it', before: 'A |fox', after: 'A |fox runs' },
  { change: 'fewer words before it', before: 'A red |fox', after: 'A |fox' },
  { change: 'other words around it', before: 'A r|ed fox', after: 'A blue| fox' },
  { change: 'all words gone', before: 'A |fox', after: '|' },
])('the cursor stays at its place after $change', ({ before, after }) => {
  const plain = (text: string) => text.replace('|', '');
  expect(followCursor(plain(before), plain(after), before.indexOf('|'))).toBe(after.indexOf('|'));
});
