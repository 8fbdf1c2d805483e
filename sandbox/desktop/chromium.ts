import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync, mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as wait } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol/types/protocol.js';
import { isInUse } from './browser-profile.ts';
import { connectTo, type Session } from './chromium-connection.ts';
import { findBrowser } from './find-browser.ts';

export interface PageTarget {
  id: string;
  session: Session;
}

interface Chromium {
  browser: Session;
  process: ChildProcess;
  ended: Promise<void>;
  program: string;
  profile: string;
}

interface Watcher {
  /** Called for a page that the application didn't open as one of its windows. */
  onOtherPage(target: PageTarget, info: Protocol.Target.TargetInfo): void;
  onCrash(targetId: string, status: string, exitCode: number): void;
  onClosed(targetId: string): void;
}

/**
 * The page with which a window opens. Its own page comes only when everything is prepared for that: the
 * browser begins to load a window's first page before anybody can connect to it.
 */
export const EMPTY_PAGE = new URL('./empty.html', import.meta.url).href;

/**
 * Chromium asks the user before a page connects to a loopback port, and keeps a process in reserve for the
 * next page; Electron doesn't.
 */
export const DISABLED_FEATURES = ['LocalNetworkAccessChecks', 'SpareRendererForSitePerProcess'];

const isHeadless = process.env.MORLAVEX_SANDBOX_HEADLESS === '1';
const PROFILE_RELEASE_MS = 5000;
const CLOSE_PATIENCE_MS = 10_000;

/** Command-line switches for the browser, which the application sets before it is ready. */
export const switches = new Map<string, string | undefined>();

const awaited: { url: string; take(target: PageTarget): void }[] = [];
const openTargets = new Set<string>();
let running: Promise<Chromium> | undefined;
let watcher: Watcher;

export function watchChromium(given: Watcher) {
  watcher = given;
}

/** Opens an address in a window without browser controls. */
export async function openAppWindow(
  userData: string,
  url: string,
  size: { width: number; height: number },
) {
  const target = new Promise<PageTarget>((take) => awaited.push({ url: new URL(url).href, take }));
  const ownArguments = [`--app=${url}`, `--window-size=${size.width},${size.height}`];
  if (running && isHeadless) {
    const { browser } = await running;
    await browser.send('Target.createTarget', { url, newWindow: true, ...size });
  } else if (running) {
    // A second browser process with the same profile passes its command line on to the running one.
    const { program, profile } = await running;
    // If the running browser ends just now, the new process stays as a browser. The pipe makes it
    // end with us.
    const handOver = ['--remote-debugging-pipe', `--user-data-dir=${profile}`, ...ownArguments];
    spawn(program, [...sandboxArguments(), ...handOver], {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    });
  } else {
    running = launch(userData, ownArguments);
    await running;
  }
  return target;
}

/** Opens an address in an ordinary browser window, which plays the part of the system's browser. */
export async function openBrowserWindow(userData: string, url: string) {
  running ??= launch(userData, ['--no-startup-window']);
  const { browser } = await running;
  await browser.send('Target.createTarget', { url, newWindow: true });
}

/** Waits until a window shows the empty page. Sent on before that, it sometimes never arrives anywhere. */
export async function untilEmptyPageIsShown(targetId: string) {
  for (;;) {
    const { targetInfo } = await sendToBrowser('Target.getTargetInfo', { targetId });
    // The page's own title, which the browser learns last.
    if (targetInfo.title === 'Opening') return;
    await wait(10);
  }
}

export const sendToBrowser: Session['send'] = async (...command) => {
  const chromium = await running;
  if (!chromium) throw new Error('The browser has ended');
  return chromium.browser.send(...command);
};

export async function closeChromium() {
  const chromium = await running?.catch(() => undefined);
  if (!chromium) return;
  chromium.browser.send('Browser.close').catch(() => {});
  // Wait until the browser has saved the pages' data, since the next start uses the same profile.
  const impatience = setTimeout(() => chromium.process.kill('SIGKILL'), CLOSE_PATIENCE_MS);
  await chromium.ended;
  clearTimeout(impatience);
}

async function launch(userData: string, ownArguments: string[]): Promise<Chromium> {
  const program = findBrowser();
  if (!program) {
    throw new Error('No Chromium, Chrome or Edge was found; MORLAVEX_BROWSER can name one');
  }
  const profile = await freeProfile(userData);
  const child = spawn(program, [...commonArguments(profile), ...ownArguments], {
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    // In a process group of its own, Ctrl+C in the terminal doesn't end the browser before the
    // application.
    detached: process.platform !== 'win32',
  });
  const [, , complaints, input, output] = child.stdio;
  if (process.env.MORLAVEX_SANDBOX_VERBOSE) complaints?.pipe(process.stderr);
  const lastWords = readLastWords(complaints as Readable);
  const connection = connectTo(input as Writable, output as Readable);
  const { browser } = connection;

  browser.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
    openTargets.add(targetInfo.targetId);
    const target: PageTarget = {
      id: targetInfo.targetId,
      session: connection.openSession(sessionId),
    };
    const index = awaited.findIndex(({ url }) => url === targetInfo.url);
    const [own] = index < 0 || targetInfo.openerId ? [] : awaited.splice(index, 1);
    if (own) own.take(target);
    else watcher.onOtherPage(target, targetInfo);
  });
  browser.on('Target.detachedFromTarget', ({ sessionId, targetId }) => {
    connection.closeSession(sessionId);
    if (targetId) close(targetId);
  });
  browser.on('Target.targetCrashed', ({ targetId, status, errorCode }) =>
    watcher.onCrash(targetId, status, errorCode),
  );
  const ended = new Promise<void>((done) => {
    const end = () => {
      running = undefined;
      for (const id of openTargets) close(id);
      done();
    };
    child.on('exit', end);
    child.on('error', end);
  });
  await Promise.all([
    browser.send('Target.setDiscoverTargets', { discover: true, filter: [{ type: 'page' }] }),
    browser.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'page' }],
    }),
  ]).catch(async ({ message }) => {
    // One that refuses a command would run on.
    child.kill();
    const words = (await lastWords).replace('--no-sandbox', 'npm start -- --no-sandbox');
    throw new Error(`${words}\n${message}`);
  });
  return { browser, process: child, ended, program, profile };
}

/** The last two lines of a browser that has ended. They say what it lacks, such as a display. */
async function readLastWords(complaints: Readable) {
  let last: string[] = [];
  for await (const line of createInterface(complaints)) last = [...last.slice(-1), line];
  return last.join('\n');
}

function close(targetId: string) {
  if (openTargets.delete(targetId)) watcher.onClosed(targetId);
}

/**
 * The profile folder. It waits a moment for a browser that is still ending; another running
 * instance gets a second folder.
 */
async function freeProfile(userData: string) {
  const first = join(userData, 'browser');
  for (const end = Date.now() + PROFILE_RELEASE_MS; isInUse(first) && Date.now() < end; ) {
    await wait(50);
  }
  let profile = first;
  for (let number = 2; isInUse(profile); number++) profile = `${first}-${number}`;
  mkdirSync(profile, { recursive: true });
  rmSync(join(profile, 'DevToolsActivePort'), { force: true });
  return profile;
}

function commonArguments(profile: string) {
  const port = process.env.MORLAVEX_SANDBOX_DEBUG_PORT;
  return [
    '--remote-debugging-pipe',
    ...(port === undefined ? [] : [`--remote-debugging-port=${port}`]),
    `--user-data-dir=${profile}`,
    '--no-first-run',
    '--no-default-browser-check',
    '--hide-crash-restore-bubble',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-sync',
    '--disable-quic',
    `--disable-features=${DISABLED_FEATURES}`,
    '--password-store=basic',
    '--use-mock-keychain',
    '--allow-file-access-from-files',
    '--autoplay-policy=no-user-gesture-required',
    ...(isHeadless ? ['--headless=new'] : []),
    ...(process.env.MORLAVEX_SANDBOX_MICROPHONE ? ['--use-fake-device-for-media-stream'] : []),
    ...(hasGpu() ? [] : softwareGraphics),
    ...sandboxArguments(),
    ...(process.env.MORLAVEX_SANDBOX_BROWSER_SWITCHES?.split(' ') ?? []),
    ...Array.from(switches, ([name, value]) => (value ? `--${name}=${value}` : `--${name}`)),
  ];
}

// Chromium doesn't run as root with its sandbox, and where it has none, it proposes this switch.
// `--test-type` hides the warning about that.
const sandboxArguments = () =>
  process.getuid?.() === 0 || process.argv.includes('--no-sandbox')
    ? ['--no-sandbox', '--test-type']
    : [];

// Without a graphics card WebGL still works; drawing the page itself without it gave 60 frames a
// second instead of 10.
const softwareGraphics = [
  '--use-angle=swiftshader',
  '--enable-unsafe-swiftshader',
  '--disable-gpu-compositing',
];

const hasGpu = () => process.platform !== 'linux' || existsSync('/dev/dri/renderD128');
