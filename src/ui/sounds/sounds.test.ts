/*
 * Tests the stored settings, the muting and the pausing of the output through the real modules,
 * with fakes for the cue package, storage and browser audio. A Map serves as localStorage, and the
 * fake `window` records dispatched events, so a test can check both what was stored and what
 * listeners would be told.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

/**
 * `vi.mock` is moved above the imports, so the function that it uses has to be hoisted as well.
 */
const play = vi.hoisted(() => vi.fn());
vi.mock('cuelume', () => ({ play }));

import { readAppAudioMode, writeAppAudioMode } from './audio-mode.ts';
import {
  chooseMenuSound,
  readMenuSoundSettings,
  setMenuSoundVolume,
} from './menu-sound-settings.ts';
import { playSuccessCue } from './ui-cues.ts';
import { playClickSound, playHoverSound } from './use-sounds.ts';

const stored = new Map<string, string>();
const told = vi.fn();
const oscillators = vi.fn();
const suspend = vi.fn(async () => {});

class SilentOutput {
  suspend = suspend;
}

beforeEach(() => {
  stored.clear();
  // This clears the recorded calls but keeps the implementation of `suspend`, which must go on
  // returning a promise.
  vi.clearAllMocks();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  });
  const dispatchEvent = ({ type, detail }: CustomEvent) => told(type, detail);
  vi.stubGlobal('window', { dispatchEvent, AudioContext: SilentOutput });
});
afterEach(() => vi.unstubAllGlobals());

const defaults = {
  menuOpen: 'mouse-click',
  menuItem: 'cuelume-tick',
  menuOpenVolume: 6,
  menuItemVolume: 15,
  nodeOpenSoundEnabled: true,
  simplifyMenuSounds: true,
};

// Each row names only the fields that differ from the defaults. 'abc' leaves the volume at 6, and
// `menuOpenEnabled` counts only where `nodeOpenSoundEnabled` is absent.
test.each([
  ['{"menuOpen":"nope","menuItemVolume":"250"}', { menuItemVolume: 100 }],
  ['{"menuItemVolume":"7.6","menuOpenVolume":"abc"}', { menuItemVolume: 8 }],
  ['{"menuOpen":"menu-item-default","menuItem":"tok"}', { menuItem: 'tok' }],
  ['{"menuOpenEnabled":false}', { nodeOpenSoundEnabled: false }],
  ['{"menuOpenEnabled":false,"nodeOpenSoundEnabled":true}', {}],
  ['{"simplifyMenuSounds":"false"}', {}],
  ['{"simplifyMenuSounds":false}', { simplifyMenuSounds: false }],
  ['{broken', {}],
  ['null', {}],
])('%s reads as the defaults but for %o', (text, different) => {
  stored.set('morlavex-menu-sounds', text);
  expect(readMenuSoundSettings()).toEqual({ ...defaults, ...different });
});

test('a choice is stored with the rest and told to the page; one from the wrong list is refused', () => {
  setMenuSoundVolume('menuOpen', 40);
  // The refused id turns into the default 'mouse-click', while the 40 from the call before
  // survives the merge.
  chooseMenuSound('menuOpen', 'menu-item-default');
  const settings = { ...defaults, menuOpenVolume: 40 };
  expect(readMenuSoundSettings()).toEqual(settings);
  expect(told).toHaveBeenLastCalledWith('menu-sound-settings-changed', settings);
});

test('an unknown audio mode counts as sound switched on', () => {
  writeAppAudioMode('loud' as never);
  expect(readAppAudioMode()).toBe('unmute');
  expect(told).toHaveBeenCalledWith('app-audio-settings-changed', 'unmute');
});

test.each([
  ['mute-all', 0],
  ['mute-videos', 3],
  ['unmute', 3],
] as const)('with "%s" the interface makes %i of three sounds', (mode, count) => {
  vi.stubGlobal(
    'AudioContext',
    class {
      constructor() {
        // The attempt is counted before the error, which playback.ts catches. As no context is
        // kept, the next row tries again.
        oscillators();
        throw new Error('No sound device');
      }
    },
  );
  writeAppAudioMode(mode);
  chooseMenuSound('menuOpen', 'menu-open-default');
  playSuccessCue();
  playHoverSound();
  playClickSound();
  const { length: cues } = play.mock.calls;
  // Success and hover each play a cue, and the click plays a blip. One blip may try to open the
  // output more than once, so all attempts together count as one sound.
  expect(cues + Math.min(1, oscillators.mock.calls.length)).toBe(count);
});

test('the sound output is paused after the last sound', async () => {
  vi.useFakeTimers();
  // The output has to be opened during the first cue, because ui-cues.ts notes only one that is
  // created then.
  play.mockImplementationOnce(() => new window.AudioContext());
  playSuccessCue();
  await vi.advanceTimersByTimeAsync(1900);
  // This restarts the 2000 ms at 1900. At 3800 only 1900 of them have passed, and the last 200
  // complete them.
  playSuccessCue();
  await vi.advanceTimersByTimeAsync(1900);
  expect(suspend).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(200);
  expect(suspend).toHaveBeenCalledTimes(1);
  expect(window.AudioContext).toBe(SilentOutput);
  vi.useRealTimers();
});
