/*
 * Turns the audio mode and the stored menu settings into sounds. Both are read at each call, so a
 * change applies to the next sound without a new render. An entry goes by its kind to a cue, a
 * file or a blip, with the percentage divided by 100 on the way. The one thing remembered between
 * calls is how to stop the latest hover sound.
 */
import { useEffect } from 'react';
import { clamp } from '../../../shared/clamp.ts';
import { isAppAudioMuted } from './audio-mode.ts';
import { findSound, type MenuSoundTarget, type SoundEntry, soundFiles } from './catalog.ts';
import { readMenuSoundSettings } from './menu-sound-settings.ts';
import { playBlip, playFile, resumeAudio, warmUp } from './playback.ts';
import { playUiCue } from './ui-cues.ts';

let stopLastHover = () => {};

/** The sound of an opening menu or panel. */
export function playClickSound() {
  if (isAppAudioMuted()) return;
  const { menuOpen, menuOpenVolume } = readMenuSoundSettings();
  playEntry(findSound('menuOpen', menuOpen), menuOpenVolume / 100);
}

/** The sound when the pointer enters a menu entry or a button. */
export function playHoverSound() {
  if (isAppAudioMuted()) return;
  const { menuItem, menuItemVolume, simplifyMenuSounds } = readMenuSoundSettings();
  const entry = findSound('menuItem', menuItem);
  if (entry.kind !== 'file' || !simplifyMenuSounds) return playEntry(entry, menuItemVolume / 100);
  stopLastHover();
  // For a file that isn't decoded yet, this is a function that does nothing, so it can be called
  // regardless.
  stopLastHover = playFile(entry.src, menuItemVolume / 100, { skipCold: true });
}

export function stopHoverSound() {
  stopLastHover();
  stopLastHover = () => {};
}

export function previewMenuSound(target: MenuSoundTarget, id: string, volume: number) {
  if (isAppAudioMuted()) return;
  playEntry(findSound(target, id), clamp(volume / 100, 0, 1));
}

function playEntry(entry: SoundEntry, volume: number) {
  if (entry.kind === 'cuelume') playUiCue(entry.cuelumeSound);
  else if (entry.kind === 'file') playFile(entry.src, volume);
  else playBlip(entry.kind === 'default-open' ? 'open' : 'item', volume);
}

/**
 * Defined outside the hook, so each render of each component gets the same object.
 */
const sounds = { playClickSound, playHoverSound, stopHoverSound, previewMenuSound };

/** Loads the interface's sounds before they are needed, and returns the functions that play them. */
export function useSounds() {
  useEffect(() => {
    const listening = new AbortController();
    const wake = () => {
      // One controller serves both listeners, so the first press or key removes them together.
      listening.abort();
      resumeAudio();
      // Files that failed to load are tried again; those decoded or still loading are skipped.
      warmUp(soundFiles);
    };
    warmUp(soundFiles);
    for (const event of ['pointerdown', 'keydown']) {
      window.addEventListener(event, wake, { capture: true, signal: listening.signal });
    }
    return () => listening.abort();
  }, []);
  return sounds;
}
