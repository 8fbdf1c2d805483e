/*
 * Checks how a node gets a name that means something to a person. The tables go from the inner
 * functions to the outer one: making a title from a prompt, spotting ids and placeholders, then
 * choosing between title, prompt and type. The later choices rest on the earlier rules, so one
 * broken rule can fail several tables.
 */
import { expect, test } from 'vitest';
import {
  createNodeDisplayTitle,
  deriveShortNodeTitle,
  looksLikeInternalNodeTitle,
  titleFromPrompt,
} from './node-title.ts';

// Five words is the limit, but after three meaningful ones a small word ends the title, as
// "across" does after "Lanterns drifting home". Each emoji takes two code units, so a cut at 36
// would split the first; it goes whole and 35 letters stay.
test.each([
  [
    'A cinematic photo of a red fox running through snowy woods at dawn.',
    'Red fox running through snowy',
  ],
  ['the ultra detailed, strange city', 'Ultra detailed, strange city'],
  ['Lanterns drifting home across the lake', 'Lanterns drifting home'],
  ['A quiet lake\nMake it blue', 'Quiet lake'],
  ['...', '...'],
  [
    'Extraordinarily counterintuitive misunderstandings everywhere',
    'Extraordinarily counterintuitive',
  ],
  [`${'a'.repeat(35)}🎏🎐`, `A${'a'.repeat(34)}`],
  ['node-12', ''],
  ['  ', ''],
])('"%s" is called "%s"', (prompt, title) => {
  expect(titleFromPrompt(prompt)).toBe(title);
});

// A placeholder may have one more word after it, so "queue_3" matches and "Queue the shots"
// doesn't.
test.each([
  ['node-12', true],
  ['Untitled', true],
  ['queue_3', true],
  ['3f2504e0-4f89-41d3-9a0c-0305e82c3301', true],
  ['agent-hero-shot-1a2b3c4d', true],
  ['Queue the shots', false],
  ['Lantern lake', false],
])('"%s" says nothing to a person: %s', (title, expected) => {
  expect(looksLikeInternalNodeTitle(title)).toBe(expected);
});

test.each([
  [{ title: 'Lantern lake', prompt: 'x', type: 'Image' }, 'Lantern lake'],
  [{ title: 'A red fox', prompt: 'A red fox', type: 'Image' }, 'Red fox'],
  [{ title: 'Image', prompt: 'A red fox', type: 'Image' }, 'Red fox'],
  [{ settings: { prompt: 'A red fox' }, type: 'Image' }, 'Red fox'],
  [{ type: 'Image' }, 'Image'],
  [undefined, 'Untitled'],
])('%o shows as "%s"', (node, title) => {
  expect(createNodeDisplayTitle(node)).toBe(title);
});

test('a reference gives its name before the type does', () => {
  expect(deriveShortNodeTitle('node-1', '', 'Character', 'Captain Vane')).toBe('Captain Vane');
});
