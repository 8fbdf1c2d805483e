import { useSyncExternalStore } from 'react';

const STORAGE_KEY = 'morlavex-app-audio-mode';
const CHANGED = 'app-audio-settings-changed';

export const audioModes = [
  { id: 'mute-all', label: 'Mute' },
  { id: 'mute-videos', label: 'Mute videos' },
  { id: 'unmute', label: 'Unmute' },
] as const;
export type AudioMode = (typeof audioModes)[number]['id'];

const known = (mode: unknown): AudioMode =>
  audioModes.find(({ id }) => id === mode)?.id ?? 'unmute';

export function readAudioMode(): AudioMode {
  try {
    return known(localStorage.getItem(STORAGE_KEY));
  } catch {
    return 'unmute';
  }
}

export function saveAudioMode(mode: AudioMode) {
  const detail = known(mode);
  localStorage.setItem(STORAGE_KEY, detail);
  window.dispatchEvent(new CustomEvent(CHANGED, { detail }));
}

function onChange(listener: () => void) {
  window.addEventListener(CHANGED, listener);
  return () => window.removeEventListener(CHANGED, listener);
}

export const useAudioMode = () => useSyncExternalStore(onChange, readAudioMode);

export const isAppAudioMuted = (mode = readAudioMode()) => mode === 'mute-all';
export const areVideosMuted = (mode = readAudioMode()) => mode !== 'unmute';
