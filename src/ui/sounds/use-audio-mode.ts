import { useSyncExternalStore } from 'react';
import { readAudioMode } from './audio-mode.ts';

const CHANGED = 'app-audio-settings-changed';

function subscribe(listener: () => void) {
  window.addEventListener(CHANGED, listener);
  return () => window.removeEventListener(CHANGED, listener);
}

/** What may be heard, as the person chose it. */
export const useAudioMode = () => useSyncExternalStore(subscribe, readAudioMode);
