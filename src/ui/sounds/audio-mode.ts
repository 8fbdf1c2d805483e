/*
 * Keeps the app-wide audio mode in localStorage and lets components follow it. Reads and writes
 * both pass through `known`, so anything but a listed id counts as 'unmute'. A write stores the
 * mode before it dispatches the event, because subscribers answer the event by reading storage
 * again.
 */
import { useSyncExternalStore } from 'react';

const STORAGE_KEY = 'morlavex-app-audio-mode';
const CHANGED = 'app-audio-settings-changed';

export const APP_AUDIO_MODE_OPTIONS = [
  { id: 'mute-all', label: 'Mute' },
  { id: 'mute-videos', label: 'Mute videos' },
  { id: 'unmute', label: 'Unmute' },
] as const;
export type AppAudioMode = (typeof APP_AUDIO_MODE_OPTIONS)[number]['id'];

const known = (mode: unknown): AppAudioMode =>
  APP_AUDIO_MODE_OPTIONS.find(({ id }) => id === mode)?.id ?? 'unmute';

export function readAppAudioMode(): AppAudioMode {
  try {
    return known(localStorage.getItem(STORAGE_KEY));
  } catch {
    return 'unmute';
  }
}

export function writeAppAudioMode(mode: AppAudioMode) {
  const detail = known(mode);
  localStorage.setItem(STORAGE_KEY, detail);
  window.dispatchEvent(new CustomEvent(CHANGED, { detail }));
}

function onChange(listener: () => void) {
  window.addEventListener(CHANGED, listener);
  return () => window.removeEventListener(CHANGED, listener);
}

export const useAppAudioMode = () => useSyncExternalStore(onChange, readAppAudioMode);

/**
 * The two checks differ for 'mute-videos': false here, true in the next one.
 */
export const isAppAudioMuted = (mode = readAppAudioMode()) => mode === 'mute-all';
export const isVideoAudioMuted = (mode = readAppAudioMode()) => mode !== 'unmute';
