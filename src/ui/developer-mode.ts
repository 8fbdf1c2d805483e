const STORAGE_KEY = 'morlavex-developer-mode.v1';

/** Errors are then copied as reports for developers, and run data can be copied from the canvas. */
export function isDeveloperModeEnabled() {
  try {
    return localStorage.getItem(STORAGE_KEY) === 'true';
  } catch {
    return false;
  }
}

export const setDeveloperMode = (isOn: boolean) => localStorage.setItem(STORAGE_KEY, String(isOn));
