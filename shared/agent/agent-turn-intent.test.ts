/*
 * Checks which settings are read from a message and how they are told to the assistant. The tables
 * call parseControlIntent, which reads plain words; the later tests use parseTurnIntent, which
 * adds model tags, and formatTurnIntentForPrompt.
 */
import { expect, test } from 'vitest';
import { formatModelTagChip, formatModelTagToken } from '../model-tags.ts';
import {
  formatTurnIntentForPrompt,
  parseControlIntent,
  parseTurnIntent,
} from './agent-turn-intent.ts';

// Each result must match in full, so an empty object means that nothing at all was read. Where
// several values are named the last one wins, as with 9:16 after 16:9.
test.each([
  ['make it 16:9, no, 9:16', { aspectRatio: '9:16' }],
  ['5s, or better 10 seconds', { videoDuration: 10 }],
  ['an 8-second clip', { videoDuration: 8 }],
  ['2.5 sec in 4K', { videoDuration: 2.5, resolution: '4K' }],
  ['x5s', { videoDuration: 5 }],
  ['a 100s montage', {}],
  ['an 80s diner in the 1990s', {}],
  ['a silent clip with audio', { generateAudio: false }],
  ['a woman in her 30s, a man in his late 20s', {}],
  ['Paris in the roaring 20s', {}],
  ['make the 10s clip', { videoDuration: 10 }],
  ['muted colours in a silent forest', {}],
  ['four seconds of rain, muted', { generateAudio: false }],
  ['with audio', { generateAudio: true }],
  ['reference video', {}],
  ['reference mode', { videoMode: 'reference' }],
  ['frame-to-frame', { videoMode: 'frame-to-frame' }],
  ['frame to frame', { videoMode: 'frame-to-frame' }],
  ['frame  to frame', {}],
  [undefined, {}],
])('%j chooses %j', (text, intent) => {
  expect(parseControlIntent(text)).toEqual(intent);
});

// A number followed within two words by "shots" or "clips" drops the length altogether.
test.each(['a 20s film of a boat in four shots', 'three short clips, 15 seconds in all'])(
  'the length of a whole film is not that of each of its clips: %s',
  (text) => {
    expect(parseControlIntent(text)).toEqual({});
  },
);

test('the last model tag of a kind counts', () => {
  const tag = (id: string) =>
    formatModelTagToken({ id, name: 'Any', provider: 'fal', kind: 'image' });
  expect(parseTurnIntent(`${tag('first')} or ${tag('second')}, 1:1`)).toEqual({
    imageModel: 'second',
    aspectRatio: '1:1',
    named: { imageModel: ['first', 'second'] },
  });
  // Without a kind the tag sets both models. Each has a single value, so "named" stays away.
  expect(parseTurnIntent('@model[fal/Any | id=any]')).toEqual({
    imageModel: 'any',
    videoModel: 'any',
  });
  const chip = formatModelTagChip({ id: 'any', name: 'Any', provider: 'fal', kind: 'image' });
  expect(parseTurnIntent(chip)).toEqual({});
});

test('the assistant reads in one line what was chosen', () => {
  const told = (message: string) => formatTurnIntentForPrompt(parseTurnIntent(message));
  // The false must be printed, since only undefined and empty values are left out.
  expect(told('8s 16:9 no audio')).toBe(
    'Turn selections: videoDuration=8, aspectRatio=16:9, generateAudio=false.',
  );
  expect(told('a boat')).toBe('Turn selections: none.');
});
