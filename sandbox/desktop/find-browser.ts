/*
 * Builds a list of paths where a browser may be and returns the first that exists, or undefined.
 * The list comes from the environment variable if that is set, otherwise from the platform's usual
 * folders or, outside macOS and Windows, from `PATH`.
 */
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';

const names = [
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'microsoft-edge',
  'microsoft-edge-stable',
];

const macApplications = ['Chromium', 'Google Chrome', 'Microsoft Edge'];

const windowsPrograms = [
  'Chromium\\Application\\chrome.exe',
  'Google\\Chrome\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
];

/** The path of an installed Chromium, Chrome or Edge, or of the program in `MORLAVEX_BROWSER`. */
export function findBrowser(): string | undefined {
  const wanted = process.env.MORLAVEX_BROWSER;
  // The value is tried as a path first, then as a program name on `PATH`. If neither exists the
  // result is undefined: the usual places aren't tried.
  if (wanted) return [wanted, ...onPath([wanted])].find(existsSync);
  return usualPlaces().find(existsSync);
}

function usualPlaces() {
  if (process.platform === 'darwin') {
    return ['/Applications', join(homedir(), 'Applications')].flatMap((folder) =>
      macApplications.map((name) => join(folder, `${name}.app`, 'Contents/MacOS', name)),
    );
  }
  if (process.platform === 'win32') {
    const { PROGRAMFILES, LOCALAPPDATA, 'PROGRAMFILES(X86)': PROGRAMFILES32 } = process.env;
    return [PROGRAMFILES, PROGRAMFILES32, LOCALAPPDATA]
      .filter((folder) => folder !== undefined)
      .flatMap((folder) => windowsPrograms.map((program) => join(folder, program)));
  }
  return onPath(names);
}

/**
 * All folders are searched for the first name before the second name gets its turn. Empty parts
 * are dropped, as `join('', 'chromium')` would point into the current folder.
 */
const onPath = (programs: string[]) =>
  programs.flatMap((program) =>
    (process.env.PATH ?? '')
      .split(delimiter)
      .filter(Boolean)
      .map((folder) => join(folder, program)),
  );
