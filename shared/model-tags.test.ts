/*
 * Checks how model tags are written, found, read and completed in a text, and how a search for a
 * model is recognised and scored. The tests that need a model share one sample entry, which none
 * of them changes.
 */
import { expect, test } from 'vitest';
import {
  canonicalizeModelTags,
  findModelTagRanges,
  findSlashQuery,
  formatModelTagChip,
  formatModelTagToken,
  insertModelTagChip,
  type ModelTagEntry,
  scoreModelTagMatch,
  splitModelTagSegments,
} from './model-tags.ts';

const banana: ModelTagEntry = {
  id: 'pika-gemini-3-pro-image',
  name: 'Nano Banana Pro',
  provider: 'pika',
  kind: 'image',
  aliases: ['nano-pro'],
};
const token = '@model[pika/Nano-Banana-Pro | image | id=pika-gemini-3-pro-image]';
const chip = formatModelTagChip(banana);

test('a model is written in full or as a chip, and both are read again', () => {
  expect(formatModelTagToken(banana)).toBe(token);
  // A chip holds just the label between its marks, so reading it gives neither id nor kind.
  expect(splitModelTagSegments(`${token}${chip}`)).toEqual([
    { type: 'model-tag', raw: token, label: 'pika/Nano-Banana-Pro', id: banana.id, kind: 'image' },
    { type: 'model-tag', raw: chip, label: 'pika/Nano-Banana-Pro' },
  ]);
  expect(splitModelTagSegments('')).toEqual([{ type: 'text', text: '' }]);
  expect(findModelTagRanges(`a ${token} b`)).toEqual([{ start: 2, end: 2 + token.length }]);
});

// Only exactly two parts around ">" become provider and name. An "id=" with nothing behind it
// counts as no id.
test.each([
  ['@model[openai > GPT Image 1 | image]', { label: 'openai/GPT-Image-1', kind: 'image' }],
  ['@model[a > b > c | id=]', { label: 'a > b > c' }],
  ['@model[ | ]', { label: '|' }],
])('%s is read as %j', (text, expected) => {
  expect(splitModelTagSegments(text)).toEqual([{ type: 'model-tag', raw: text, ...expected }]);
});

// Labels are compared in lower case, with "_" read as "-". Kind and id then come from the known
// model, so "video" becomes "image" here.
test.each([
  ['a chip', `use ${chip} now`, `use ${token} now`],
  ['a tag without an id', '@model[Pika/nano_banana-pro | video]', token],
  [
    'a tag with another id',
    '@model[pika/Nano-Banana-Pro | id=x]',
    '@model[pika/Nano-Banana-Pro | id=x]',
  ],
  ['a model nobody knows', '@model[pika/Other]', '@model[pika/Other]'],
])('%s becomes the full form where that is certain', (_what, text, expected) => {
  expect(canonicalizeModelTags(text, [banana])).toBe(expected);
});

// One blank after the replaced range is dropped, because the chip brings its own.
test('a chip that is put in place of itself keeps one blank behind it', () => {
  const first = insertModelTagChip('use /na now', { start: 4, end: 7 }, banana);
  expect(first).toEqual({ value: `use ${chip} now`, cursorIndex: 4 + chip.length + 1 });
  const range = { start: 4, end: 4 + chip.length };
  expect(insertModelTagChip(first.value, range, banana)).toEqual(first);
});

// The cursor is limited to the text's length, so 99 becomes 1 for "/".
test.each([
  ['see /fl', 7, { start: 4, end: 7, query: 'fl' }],
  ['/', 99, { start: 0, end: 1, query: '' }],
  ['a/b', 3, undefined],
  ['/a b', 4, undefined],
])('"%s" with the cursor at %i looks for %j', (text, cursor, expected) => {
  expect(findSlashQuery(text, cursor)).toEqual(expected);
});

// Scores 0, 1 and 2 mean that the provider, name or id starts with the query, and 3 that it was
// found elsewhere. An empty query gives 4, as this model isn't recommended.
test.each([
  ['', 4],
  ['PIKA', 0],
  ['nano ban', 1],
  ['pika gem', 2],
  ['bananapro', 3],
  ['nano-pro', 3],
  ['veo', undefined],
])('looking for "%s" scores %s', (query, score) => {
  expect(scoreModelTagMatch(banana, query)).toBe(score);
});
