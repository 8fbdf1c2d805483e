/*
 * Checks the steps of a "/" mention on plain data: finding the query before the cursor, filtering
 * the candidates and putting the chosen words into the text.
 */
import { expect, test } from 'vitest';
import { findCandidates, findMention, replaceMention } from './mentions.ts';

test.each([
  ['a /b', 4, { start: 2, query: 'b' }],
  ['a /b', 3, { start: 2, query: '' }],
  ['a/b c', 5, undefined],
  ['/one/two', 8, { start: 4, query: 'two' }],
  ['/a\nb', 4, undefined],
])('"%s" with the cursor at %i mentions %j', (text, cursor, expected) => {
  expect(findMention(text, cursor)).toEqual(expected);
});

test('candidates are found by name, kind or words, ten at most', () => {
  const candidates = Array.from({ length: 12 }, (_, i) => ({
    id: String(i),
    name: i === 3 ? 'Lantern' : 'Boat',
    category: 'Connected',
    words: `image ${i + 1}`,
  }));
  // An empty query is part of every text, so all 12 match and the limit cuts them to 10.
  expect(findCandidates(candidates, '')).toHaveLength(10);
  expect(findCandidates(candidates, 'LAN').map(({ id }) => id)).toEqual(['3']);
  expect(findCandidates(candidates, 'connect')).toHaveLength(10);
});

// A space follows the words unless the rest begins with one: the cursor lands at 5 + 7 = 12, or at
// 13 behind an added space.
test.each([
  ['from /la on', { start: 5, query: 'la' }, { text: 'from image 1 on', cursor: 12 }],
  ['from /', { start: 5, query: '' }, { text: 'from image 1 ', cursor: 13 }],
])('"%s" gets the words in its place', (text, mention, expected) => {
  expect(replaceMention(text, mention, 'image 1')).toEqual(expected);
});
