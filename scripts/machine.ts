/*
 * Finds out which outside programs this machine lacks, and installs them or tells how to. Each
 * entry of the table joins a test for the tool with its Debian package and its macOS command.
 * Callers name the tools they need and decide by the returned names whether to go on.
 */
import { spawnSync } from 'node:child_process';
import { findBrowser } from '../sandbox/desktop/find-browser.ts';
import { findProgram } from '../server/utils/installed-programs.ts';

interface Tool {
  name: string;
  debian: string;
  macos: string;
  isThere(): boolean;
}

const tools = {
  browser: {
    name: 'a Chromium, Chrome or Edge browser',
    debian: 'chromium',
    macos: 'brew install --cask chromium',
    isThere: () => findBrowser() !== undefined,
  },
  ffmpeg: {
    name: 'FFmpeg',
    debian: 'ffmpeg',
    macos: 'brew install ffmpeg',
    // A path set in the environment counts without a look at the file.
    isThere: () => Boolean(process.env.FFMPEG_PATH) || findProgram('ffmpeg') !== undefined,
  },
  downloads: {
    name: 'yt-dlp',
    debian: 'yt-dlp',
    macos: 'brew install yt-dlp',
    isThere: () => Boolean(process.env.YTDLP_PATH) || findProgram('yt-dlp') !== undefined,
  },
  display: {
    name: 'a display',
    debian: 'xvfb',
    macos: '',
    // Only Linux can lack a display here. Xvfb is enough, as it can provide one, whereas
    // `hasDisplay` asks for one that is already there.
    isThere: () =>
      process.platform !== 'linux' || hasDisplay() || findProgram('Xvfb') !== undefined,
  },
} satisfies Record<string, Tool>;

export const hasDisplay = () => Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);

/**
 * Installs missing tools on Debian when we are root. Otherwise prints what is missing and how to
 * install it. Returns the names of the tools that are still missing.
 */
export function installMissingTools(...names: (keyof typeof tools)[]) {
  // A function, because it is asked again after the installation: a tool that apt couldn't bring
  // is then still reported.
  const missing = () => names.filter((name) => !tools[name].isThere());
  const wanted = missing().map((name) => tools[name].debian);
  // Windows has no `getuid`, so the result is undefined there and nothing is installed.
  if (wanted.length > 0 && process.getuid?.() === 0 && findProgram('apt-get')) {
    console.log(`Installing ${wanted.join(', ')}…`);
    apt('update', '-qq');
    apt('install', '-y', '-qq', '--no-install-recommends', ...wanted);
  }
  const stillMissing = missing();
  for (const name of stillMissing) {
    const tool = tools[name];
    const command =
      process.platform === 'darwin' ? tool.macos : `sudo apt-get install ${tool.debian}`;
    const way =
      process.platform === 'win32' ? 'Install it and start again.' : `This brings it: ${command}`;
    console.error(`Morlavex needs ${tool.name}. ${way}`);
  }
  return stillMissing;
}

/**
 * A failure is printed but not thrown, and the second check of the tools decides. The environment
 * keeps apt from stopping at a question.
 */
function apt(...args: string[]) {
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  const { status, stderr } = spawnSync('apt-get', args, { env, encoding: 'utf8' });
  if (status !== 0) console.error(stderr.trim());
}
