/*
 * Checks how titles are derived from messages, attachment names and model answers, without calling
 * a model.
 */
import { expect, test } from 'vitest';
import {
  conversationTitleSource,
  fallbackConversationTitle,
  generateConversationTitle,
  sanitizeGeneratedTitle,
} from './conversation-title.ts';

test.each([
  [' A boat ', [{ name: 'photo.png' }], 'A boat'],
  ['  ', [{ name: 'photo.png' }], 'Attachments: photo.png'],
  [
    '',
    [{ name: ' ' }, {}, ...['a', 'b', 'c', 'd'].map((name) => ({ name }))],
    'Attachments: a, b, c',
  ],
  ['', [{}], ''],
])('%j with %j is about %j', (message, attachments, source) => {
  expect(conversationTitleSource(message, attachments)).toBe(source);
});

const letters = (count: number) => 'a'.repeat(count);

// With 30 letters before the space, the cut falls there, as 30 is at least 24. With 10 it would
// leave too little, so all 60 characters stay. The last two rows test the edge: the boat takes one
// UTF-16 unit and fits as the 60th, while the cloud takes two and is dropped whole.
test.each([
  ['  A \n boat ', 'A boat'],
  [`${letters(30)} ${letters(39)}`, letters(30)],
  [`${letters(10)} ${letters(59)}`, `${letters(10)} ${letters(49)}`],
  [`${letters(59)}⛵🌧${letters(9)}`, `${letters(59)}⛵`],
  [`${letters(59)}🌧${letters(9)}`, letters(59)],
])('without a model, %j is called %j', (message, title) => {
  expect(fallbackConversationTitle(message)).toBe(title);
});

test.each([
  ['"Paper boat in rain."\nThis names the subject.', 'Paper boat in rain'],
  ['`What   now?!`', 'What now'],
  [letters(61), 'The message'],
  ['"."', 'The message'],
])('the model’s %j becomes %j', (answer, title) => {
  expect(sanitizeGeneratedTitle(answer, 'The message')).toBe(title);
});

test('no model is asked about nothing', async () => {
  expect(await generateConversationTitle({ message: ' ' })).toBe('New conversation');
});
