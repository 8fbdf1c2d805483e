import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { messageOf } from '../../../shared/failure.ts';
import { isHostOrSubdomain } from '../../../shared/link-services.ts';
import { getUrlHostname } from '../../../shared/link-urls.ts';
import { resolvePreferredCookieSpec } from './cookie-browsers.ts';
import { type Home, roamingFolder } from './mozilla-profile.ts';

export interface YtDlpCookieArgs {
  args: string[];
  /** The origin of the cookies: "file", "env-browser" or a browser's id. */
  source?: string;
  /** The progress message for the user. */
  label?: string;
}

/** Sites that show their posts only to signed-in users. */
const COOKIE_REQUIRED_HOSTS = [
  'instagram.com',
  'instagr.am',
  'facebook.com',
  'fb.com',
  'fb.watch',
  'threads.net',
  'threads.com',
];

export function shouldUseBrowserCookiesForUrl(url: string) {
  const host = getUrlHostname(url);
  return COOKIE_REQUIRED_HOSTS.some((name) => isHostOrSubdomain(host, name));
}

function findCookiesFile(home: Home) {
  const { homeDir, env } = home;
  const named = env.YTDLP_COOKIES_FILE?.trim();
  const usual = [
    join(homeDir, '.morlavex/cookies.txt'),
    join(homeDir, '.morlavex/instagram-cookies.txt'),
    join(roamingFolder(home), 'morlavex/cookies.txt'),
  ];
  const candidates = named ? [named] : isSwitchedOff(env) ? [] : usual;
  return candidates.find((path) => existsSync(path));
}

function copyIfReadable(file: string, copy: string) {
  try {
    // The content is copied without the file's permissions, since the copy must be writable.
    writeFileSync(copy, readFileSync(file), { mode: 0o600 });
    return true;
  } catch (error) {
    console.warn(`[Links] ${file} can't be read:`, messageOf(error));
    return false;
  }
}

const isSwitchedOff = (env: NodeJS.ProcessEnv) => env.YTDLP_NO_BROWSER_COOKIES?.trim() === '1';

/** The yt-dlp options for cookies. A cookies file of the user is copied into `folder` first. */
export async function resolveYtDlpCookieArgs(
  url: string,
  folder: string,
  home: Home = { homeDir: homedir(), env: process.env, platform: process.platform },
): Promise<YtDlpCookieArgs> {
  const { env } = home;
  const file = findCookiesFile(home);
  // A copy, because yt-dlp writes to its cookies file.
  const copy = join(folder, 'cookies.json');
  if (file && copyIfReadable(file, copy)) {
    return { args: ['--cookies', copy], source: 'file', label: 'Using cookies file' };
  }
  const named = env.YTDLP_COOKIES_FROM_BROWSER?.trim();
  if (named) {
    const args = ['--cookies-from-browser', named];
    return { args, source: 'env-browser', label: 'Using browser cookies' };
  }
  if (isSwitchedOff(env) || !shouldUseBrowserCookiesForUrl(url)) return { args: [] };
  const found = await resolvePreferredCookieSpec(home);
  if (!found) return { args: [] };
  const { spec, source, label } = found;
  return { args: ['--cookies-from-browser', spec], source, label };
}
