/*
 * Checks which cookies yt-dlp gets and how its failures are worded, without starting yt-dlp. The
 * cookie tests build a made-up home folder on disk, pass it with a platform and an environment,
 * and compare the resulting options. One home may serve several calls in a row, so a preference
 * stored by one step decides what the next step finds. The last test needs no home: it runs a
 * table of outputs through the error wording.
 */
import { chmodSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import {
  getCookieBrowserPreference,
  listCookieBrowsers,
  setCookieBrowserPreference,
  specForCookieBrowser,
} from './cookie-browsers.ts';
import { resolveYtDlpCookieArgs } from './yt-dlp-cookies.ts';
import { friendlyYtDlpError } from './yt-dlp-errors.ts';

/**
 * FILM is on a site that is not in the list of hosts that need cookies and POST is on one that is,
 * so the pair shows whether a browser is asked because of the link.
 */
const FILM = 'https://www.youtube.com/watch?v=a';
const POST = 'https://www.instagram.com/p/Ab/';
const PROFILES = '.mozilla/firefox';

/**
 * A temporary home folder with the given files, so that the test reads nothing from the real one.
 */
function openHome(files: Record<string, string>, platform: NodeJS.Platform = 'linux') {
  // Each call makes new folders, so files and preferences written by one test can't reach another.
  const homeDir = temporaryFolder('home');
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(homeDir, name)), { recursive: true });
    writeFileSync(join(homeDir, name), content);
  }
  const folder = temporaryFolder('download');
  // The environment holds only what a test passes in. A YTDLP_ variable set on the developer's
  // machine therefore can't change the branch that is taken.
  const withEnv = (env: NodeJS.ProcessEnv) => ({ homeDir, platform, env });
  const home = withEnv({});
  const resolve = (url: string, env: NodeJS.ProcessEnv = {}) =>
    resolveYtDlpCookieArgs(url, folder, withEnv(env));
  return { homeDir, home, folder, resolve };
}

test('a file of cookies serves every link, and stays as it is', async () => {
  const { homeDir, folder, resolve } = openHome({ '.morlavex/cookies.txt': 'mine' });
  const file = join(homeDir, '.morlavex/cookies.txt');
  // Read-only for its owner: if the copy took over these permissions, yt-dlp could not write to
  // it.
  chmodSync(file, 0o400);
  const { args, source, label } = await resolve(FILM);
  expect([source, label]).toEqual(['file', 'Using cookies file']);
  const [option, copy = ''] = args;
  // The copy must lie in the download's folder, not beside the user's file.
  expect([option, dirname(copy)]).toEqual(['--cookies', folder]);
  // yt-dlp also writes to the cookies file when it ends.
  writeFileSync(copy, 'changed');
  expect(readFileSync(file, 'utf8')).toBe('mine');
  // A named file replaces the usual places even if it doesn't exist, so cookies.txt in the home is
  // not used. The search then goes on to browsers, and this home has none.
  expect(await resolve(POST, { YTDLP_COOKIES_FILE: '/nowhere' })).toEqual({ args: [] });
  // The switch turns off the usual cookies files as well as the browsers.
  expect(await resolve(POST, { YTDLP_NO_BROWSER_COOKIES: '1' })).toEqual({ args: [] });
});

test('a browser is asked only for sites that want a login, with the profile that is in use', async () => {
  // The install section names a profile without a cookie database, and "old" comes before the
  // profile marked as default, so neither the first entry nor the first existing folder is the
  // right answer. Mixed line endings and an indented section header must be tolerated too.
  const { homeDir, resolve } = openHome({
    [`${PROFILES}/profiles.ini`]: `[Install1]\r\nDefault=empty\r\n[Profile1]\r\nPath=old\r\n
      [Profile0]\nPath=Profiles/mine\nDefault=1\n`,
    [`${PROFILES}/old/cookies.sqlite`]: '',
    [`${PROFILES}/Profiles/mine/cookies.sqlite`]: '',
  });
  const profile = join(homeDir, PROFILES, 'Profiles/mine');
  expect(await resolve(POST)).toEqual({
    args: ['--cookies-from-browser', `firefox:${profile}`],
    source: 'firefox',
    label: 'Using Firefox cookies',
  });
  // The same Firefox profile exists here, but the host of FILM isn't listed, so no browser is
  // looked for.
  expect(await resolve(FILM)).toEqual({ args: [] });
  // A browser named in the environment is used before the host is checked, and its name is passed
  // on as it stands.
  const named = await resolve(FILM, { YTDLP_COOKIES_FROM_BROWSER: 'brave' });
  expect(named.args).toEqual(['--cookies-from-browser', 'brave']);
});

test('on Windows a browser that guards its cookies is asked only when it was chosen', async () => {
  const { home, resolve } = openHome(
    {
      'AppData/Local/Google/Chrome/User Data/Local State': '',
      'AppData/Roaming/Mozilla/Firefox/profiles.ini': '[Profile0]\nPath=mine\n',
      'AppData/Roaming/Mozilla/Firefox/mine/cookies.sqlite': '',
    },
    'win32',
  );
  // Both browsers are present and nothing has been chosen yet, so the automatic choice passes over
  // Chrome.
  expect((await resolve(POST)).source).toBe('firefox');
  expect(setCookieBrowserPreference('chrome', home)).toBe('chrome');
  expect((await resolve(POST)).source).toBe('chrome');
  // The first expected value is the stored choice. The others are the list itself, which starts
  // with "auto" and then has the browsers found in this home.
  const { selected, browsers } = await listCookieBrowsers(home);
  expect([selected, ...browsers.map(({ id }) => id)]).toEqual([
    'chrome',
    'auto',
    'chrome',
    'firefox',
  ]);
});

test('a choice that names no browser is none', () => {
  const { homeDir, home } = openHome({
    '.morlavex/link-download.json': '{"cookieBrowser":"lynx"}',
    'Library/Application Support/Arc/User Data/Local State': '',
  });
  // "lynx" is valid JSON but no known browser, so it counts as no choice instead of causing an
  // error.
  expect(getCookieBrowserPreference(home)).toBe('auto');
  expect(setCookieBrowserPreference('', home)).toBe('auto');
  setCookieBrowserPreference('firefox', home);
  const stored = readFileSync(join(homeDir, '.morlavex/link-download.json'), 'utf8');
  expect(stored).toBe('{\n  "cookieBrowser": "firefox"\n}\n');
  const arc = join(homeDir, 'Library/Application Support/Arc/User Data');
  // Arc is handed to yt-dlp as Chrome with the path of Arc's own folder.
  expect(specForCookieBrowser('arc', home)?.spec).toBe(`chrome:${arc}`);
});

const THREAD = 'https://www.threads.net/@ada/post/C-1';
// Each row has yt-dlp's output, the link, the source of the cookies and a part of the expected
// message. In the long row, 420 characters remain, which is "a " 210 times.
test.each<[string, string, string | undefined, string]>([
  ['login required', THREAD, 'firefox', 'Threads still blocked this post after using Firefox'],
  ['[Instagram] login required', POST, undefined, 'Log into Instagram in your browser, then retry'],
  ['Failed to decrypt with DPAPI', POST, 'chrome', 'Could not read Chrome/Edge cookies on Windows'],
  ['Sign in to confirm you’re not a bot. Use --cookies', FILM, undefined, 'from another network'],
  ['Requested format is not available', FILM, undefined, 'YouTube did not expose'],
  ['[TikTok] Your IP address is blocked', 'https://a.org', undefined, 'TikTok is blocked from'],
  [`ERROR:  ${'a '.repeat(400)}`, FILM, undefined, 'a '.repeat(210)],
  [
    'ERROR: [generic] None: Unable to download webpage: <urlopen error Remote end closed connection without response>',
    FILM,
    undefined,
    'youtube.com could not be reached.',
  ],
  ['ERROR:', FILM, undefined, 'yt-dlp could not download this link.'],
])('%s is told in words', (details, url, source, message) => {
  // A row without a source stands for a run without cookies.
  const usedCookies = source !== undefined;
  expect(friendlyYtDlpError(details, { usedCookies, source, url })).toContain(message);
});
