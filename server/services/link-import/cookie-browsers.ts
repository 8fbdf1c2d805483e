/*
 * Works out which browser's cookies yt-dlp should read on this computer. One table of browsers
 * serves every step: a check of the disk tells which of them are installed, a JSON file in the
 * home folder keeps the user's choice, and the operating system is asked for the default browser.
 * The last function joins these three answers and turns the winner into a value for yt-dlp.
 * Functions take the home folder, environment and platform as one `home` value, so another
 * computer can be described to them.
 */
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { fieldsOf, listOf, textOf } from '../../../shared/fields.ts';
import type { CookieBrowserList } from '../../../shared/link-downloads.ts';
import { readJson, writeFileAtomic } from '../../utils/files.ts';
import { runProgram } from '../../utils/run-program.ts';
import { findMozillaCookieProfile, type Home, roamingFolder } from './mozilla-profile.ts';

/** A browser whose cookies yt-dlp can read: its id, its name for people, and how to find it. */
interface Browser {
  /**
   * Unique in the table. It is also the name that yt-dlp gets, unless `name` is set or the browser
   * is from the Mozilla family.
   */
  id: string;
  label: string;
  /** The folders where its data may be, on Windows and on macOS. */
  folders?(home: Home): string[];
  /**
   * The browser that yt-dlp is told to treat this one as. The folder is then passed along, because
   * yt-dlp would otherwise look in that other browser's own folder.
   */
  name?: string;
  /** Its application ids on macOS. */
  bundles: string[];
}

const onMac = ({ homeDir }: Home, path: string) =>
  join(homeDir, 'Library/Application Support', path);
/**
 * An empty LOCALAPPDATA counts as missing too, because of `||`.
 */
const localFolder = ({ homeDir, env }: Home) => env.LOCALAPPDATA || join(homeDir, 'AppData/Local');

/**
 * Returns a function, since the path depends on a home that is known only when the browser is
 * looked for.
 */
const chromium = (windows: string, mac: string) => (home: Home) => [
  home.platform === 'win32' ? join(localFolder(home), windows) : onMac(home, mac),
];

/**
 * The order is that of the list in the settings; the order of preference is in ORDER. Bundle ids
 * must be in lower case, because they are compared with a lowercased id. An entry without
 * `folders` counts as not based on Chromium when a browser is picked on Windows.
 */
const BROWSERS: readonly Browser[] = [
  {
    id: 'chrome',
    label: 'Chrome',
    bundles: ['com.google.chrome', 'com.google.chrome.canary'],
    folders: chromium('Google/Chrome/User Data', 'Google/Chrome'),
  },
  {
    id: 'brave',
    label: 'Brave',
    bundles: ['com.brave.browser'],
    folders: chromium('BraveSoftware/Brave-Browser/User Data', 'BraveSoftware/Brave-Browser'),
  },
  {
    id: 'edge',
    label: 'Edge',
    bundles: ['com.microsoft.edgemac', 'com.microsoft.edge'],
    folders: chromium('Microsoft/Edge/User Data', 'Microsoft Edge'),
  },
  {
    id: 'arc',
    label: 'Arc',
    name: 'chrome',
    bundles: ['company.thebrowser.browser'],
    folders: chromium(
      'Packages/TheBrowserCompany.Arc_tba.Arc/LocalCache/Local/Arc/User Data',
      'Arc/User Data',
    ),
  },
  {
    id: 'vivaldi',
    label: 'Vivaldi',
    bundles: ['com.vivaldi.vivaldi'],
    folders: chromium('Vivaldi/User Data', 'Vivaldi'),
  },
  {
    id: 'opera',
    label: 'Opera',
    bundles: ['com.operasoftware.opera'],
    // Opera keeps its data in the roaming folder on Windows, so `chromium`, which looks in the
    // local one, doesn't fit.
    folders: (home) => [
      home.platform === 'win32'
        ? join(roamingFolder(home), 'Opera Software/Opera Stable')
        : onMac(home, 'com.operasoftware.Opera'),
    ],
  },
  {
    id: 'chromium',
    label: 'Chromium',
    bundles: ['org.chromium.chromium'],
    folders: chromium('Chromium/User Data', 'Chromium'),
  },
  { id: 'firefox', label: 'Firefox', bundles: ['org.mozilla.firefox'] },
  { id: 'zen', label: 'Zen', bundles: ['app.zen-browser.zen'] },
  { id: 'safari', label: 'Safari', bundles: ['com.apple.safari'] },
];

export const labelOfBrowser = (id: string | undefined) =>
  BROWSERS.find((browser) => browser.id === id)?.label;

export interface CookieBrowserSpec {
  /** The value for the option `--cookies-from-browser`. */
  spec: string;
  /**
   * The id from the table, which may differ from the start of `spec`: for Arc it is `arc`, while
   * `spec` starts with `chrome:`.
   */
  source: string;
  label: string;
}

/**
 * Must not be the id of a browser: it drops out of the order of candidates because no installed
 * browser has it.
 */
const AUTO = 'auto';
const thisHome = (): Home => ({ homeDir: homedir(), env: process.env, platform: process.platform });
const preferenceFile = ({ homeDir }: Home) => join(homeDir, '.morlavex/link-download.json');

/**
 * Turns an id that isn't in the table into `auto`, whatever its type.
 */
const knownOrAuto = (id: unknown) =>
  BROWSERS.some((browser) => browser.id === id) ? (id as string) : AUTO;

export function getCookieBrowserPreference(home = thisHome()) {
  try {
    // Checked again on reading, since the file may hold an id that the table doesn't have.
    return knownOrAuto(fieldsOf(readJson(preferenceFile(home))).cookieBrowser);
  } catch {
    return AUTO;
  }
}

export function setCookieBrowserPreference(browserId: unknown, home = thisHome()) {
  const cookieBrowser = knownOrAuto(browserId);
  // Replaces the whole file with this one field. An error in writing reaches the caller, whereas
  // one in reading means `auto`.
  writeFileAtomic(preferenceFile(home), `${JSON.stringify({ cookieBrowser }, null, 2)}\n`);
  return cookieBrowser;
}

/** The way for yt-dlp to read a browser's cookies; undefined when the browser is not installed. */
export function specForCookieBrowser(
  id: string | undefined,
  home = thisHome(),
): CookieBrowserSpec | undefined {
  const browser = BROWSERS.find((one) => one.id === id);
  const spec = browser && specOf(browser, home);
  return spec ? { spec, source: browser.id, label: `Using ${browser.label} cookies` } : undefined;
}

/**
 * Also serves as the test of whether a browser is installed: without data on the disk there is no
 * spec.
 */
function specOf({ id, name, folders }: Browser, home: Home) {
  if (id === 'firefox' || id === 'zen') {
    // Zen is read as Firefox, with the path of its own profile.
    const profile = findMozillaCookieProfile(id, home);
    return profile && `firefox:${profile}`;
  }
  if (id === 'safari') {
    const isThere = home.platform === 'darwin' && existsSync(join(home.homeDir, 'Library/Safari'));
    return isThere ? id : undefined;
  }
  const folder = folders?.(home).find((path) => existsSync(path));
  // With a home of /Users/me on macOS, Arc gives `chrome:/Users/me/Library/Application
  // Support/Arc/User Data`, while Brave gives just `brave`.
  return folder && (name ? `${name}:${folder}` : id);
}

const installedBrowsers = (home: Home) => BROWSERS.filter((browser) => specOf(browser, home));

/** The browsers that can be chosen in the settings. */
export async function listCookieBrowsers(home = thisHome()): Promise<CookieBrowserList> {
  const detected = await detectDefaultCookieBrowser(home);
  return {
    selected: getCookieBrowserPreference(home),
    detected: detected ?? null,
    browsers: [
      { id: AUTO, label: 'Auto', installed: true, isDefault: !detected },
      ...installedBrowsers(home).map(({ id, label }) => ({
        id,
        label,
        installed: true,
        isDefault: id === detected,
      })),
    ],
  };
}

/**
 * Holds for one program call. The registry is asked up to three times in a row, so finding the
 * default browser there can take about 12 seconds.
 */
const TIMEOUT_MS = 4000;

/** The computer's default browser. */
export async function detectDefaultCookieBrowser(home = thisHome()) {
  try {
    // The `await` is needed here: without it a rejected promise would get past the `catch` below.
    if (home.platform === 'win32') return await askRegistry();
    return home.platform === 'darwin' ? await askLaunchServices(home) : undefined;
  } catch {
    return undefined;
  }
}

async function askLaunchServices({ homeDir }: Home) {
  const list = 'Library/Preferences/com.apple.LaunchServices/com.apple.launchservices.secure.plist';
  const args = ['-convert', 'json', '-o', '-', join(homeDir, list)];
  const text = await runProgram('plutil', args, { label: 'plutil', timeoutMs: TIMEOUT_MS });
  // If several entries are for https, the last one counts.
  const handler = listOf(fieldsOf(JSON.parse(text)).LSHandlers)
    .map(fieldsOf)
    .findLast((one) => textOf(one.LSHandlerURLScheme).toLowerCase() === 'https');
  const { LSHandlerRoleAll: all, LSHandlerRoleViewer: viewer } = handler ?? {};
  // The table has its ids in lower case, so `com.google.Chrome` must become `com.google.chrome` to
  // be found.
  const bundle = (textOf(all) || textOf(viewer)).toLowerCase();
  return BROWSERS.find(({ bundles }) => bundles.includes(bundle))?.id;
}

async function readRegistry(key: string, name?: string) {
  const args = ['query', key, ...(name ? ['/v', name] : ['/ve'])];
  // A key that doesn't exist makes `reg` fail, which here just means an empty answer, so that the
  // next key can be tried.
  const text = await runProgram('reg', args, { label: 'reg', timeoutMs: TIMEOUT_MS }).catch(
    () => '',
  );
  // Takes what follows the type: `ProgId    REG_SZ    ChromeHTML` gives `ChromeHTML`.
  return /REG_\w+\s+(.*)/.exec(text)?.[1]?.trim() ?? '';
}

/**
 * The first match wins, so the order matters: `zen firefoxurl` fits the first two rows and must
 * give `zen`.
 */
const WINDOWS_PROGRAMS: [RegExp, string][] = [
  [/zen/, 'zen'],
  [/firefox|mozilla/, 'firefox'],
  [/brave/, 'brave'],
  [/vivaldi/, 'vivaldi'],
  [/opera/, 'opera'],
  [/edge/, 'edge'],
  [/chrome/, 'chrome'],
];

async function askRegistry() {
  const choice =
    'HKCU\\Software\\Microsoft\\Windows\\Shell\\Associations\\UrlAssociations\\https\\UserChoice';
  const program = await readRegistry(choice, 'ProgId');
  if (!program) return undefined;
  const key = `SOFTWARE\\Classes\\${program}\\shell\\open\\command`;
  const command = (await readRegistry(`HKLM\\${key}`)) || (await readRegistry(`HKCU\\${key}`));
  // Only the program's name counts, since its folders may have any name.
  const [, file = ''] = /([^\\"]+)\.exe/i.exec(command) ?? [];
  // A command with `...\Application\chrome.exe` and the program `ChromeHTML` give `chrome
  // chromehtml`. If the command has no .exe, the program's id decides alone.
  const text = `${file} ${program}`.toLowerCase();
  return WINDOWS_PROGRAMS.find(([sign]) => sign.test(text))?.[1];
}

const ORDER = [
  'chrome',
  'brave',
  'edge',
  'arc',
  'firefox',
  'zen',
  'safari',
  'vivaldi',
  'opera',
  'chromium',
];

/**
 * The browser whose cookies are used: the chosen one, or else the one in which the user is most
 * likely signed in.
 */
export async function resolvePreferredCookieSpec(home = thisHome()) {
  const installed = installedBrowsers(home).map(({ id }) => id);
  const chosen = getCookieBrowserPreference(home);
  const detected = await detectDefaultCookieBrowser(home);
  // A Set keeps the first place of a repeated id, so the choice comes first, then the default
  // browser, then the rest. Filtering by what is installed also removes `auto`. With `auto`
  // chosen, Firefox as the default, and Chrome and Firefox installed, the order is firefox,
  // chrome.
  const order = [...new Set([chosen, detected, ...ORDER])].filter(
    (id) => id !== undefined && installed.includes(id),
  );
  // On Windows, other programs can't read the cookies of browsers based on Chromium, so these are
  // tried only if they were chosen or are the default.
  const isWorthTrying = (id: string | undefined) =>
    home.platform !== 'win32' ||
    id === chosen ||
    id === detected ||
    !BROWSERS.find((browser) => browser.id === id)?.folders;
  // If nothing is left, `find` gives undefined, and so does this function: the download then has
  // no browser to take cookies from.
  return specForCookieBrowser(order.find(isWorthTrying), home);
}
