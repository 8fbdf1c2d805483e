import { useSyncExternalStore } from 'react';

const STORAGE_KEY = 'morlavex-developer-mode.v1';
const CHANGED = 'developer-mode-changed';

/**
 * In developer mode, errors are copied as reports, and the canvas offers generation data and feedback.
 */
export function isDeveloperModeEnabled() {
  try {
    return localStorage.getItem(STORAGE_KEY) === 'true';
  } catch {
    return false;
  }
}

export function setDeveloperMode(isOn: boolean) {
  localStorage.setItem(STORAGE_KEY, String(isOn));
  window.dispatchEvent(new Event(CHANGED));
}

function onChange(listener: () => void) {
  window.addEventListener(CHANGED, listener);
  return () => window.removeEventListener(CHANGED, listener);
}

export const useDeveloperMode = () => useSyncExternalStore(onChange, isDeveloperModeEnabled);
