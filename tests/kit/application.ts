import { type ChildProcess, spawn } from 'node:child_process';
import { cpSync, existsSync, globSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { type Browser, chromium, type Page } from 'playwright-core';
import { startCloud } from '../../sandbox/cloud/server.ts';
import { browserOn } from '../../sandbox/desktop/browser-profile.ts';
import { startGateway } from '../../sandbox/gateway/server.ts';
import { openOwnScreen } from './display.ts';
import { giveHands } from './give-hands.ts';
import { removeBlur, WINDOW_SWITCHES } from './plain-drawing.ts';
import { makeOnce } from './run-folder.ts';

const root = join(import.meta.dirname, '../..');

const MONTH_MS = 30 * 86_400_000;
const BROWSER_PATIENCE_MS = 10_000;
const CANVAS_PATIENCE_MS = 45_000;

/** Tests draw the window in a simpler way than benchmarks, which measure it as people have it. */
const isTest = Boolean(process.env.VITEST);

export interface ProfileOptions {
  /** New accounts get the lessons for newcomers. Otherwise their accounts seem to be a month old. */
  isNewcomer?: boolean;
  /** The application starts with a signed-in account. */
  isSignedIn?: boolean;
}

/** Creates a home folder, a library and a cloud for a test, so that it never opens real projects. */
export async function createProfile({ isNewcomer = false, isSignedIn }: ProfileOptions = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'morlavex-profile-'));
  if (isSignedIn)
    cpSync(await makeOnce('signed-in', createSignedInProfile), folder, { recursive: true });
  const dataDir = join(folder, 'sandbox');
  const gateway = await startGateway({ dataDir });
  const cloud = await startCloud({
    dataDir,
    gatewayUrl: gateway.url,
    ageAtSignUpMs: isNewcomer ? 0 : MONTH_MS,
  });
  const screen = await openOwnScreen();
  return {
    folder,
    libraryDir: join(folder, 'library'),
    /** The folder for the application's other data. */
    userData: join(folder, 'config/Morlavex Dev'),
    /** The command that starts the application. */
    command: [
      process.execPath,
      '--import',
      join(root, 'sandbox/desktop/register.js'),
      join(root, 'shell/main.ts'),
    ],
    startFolder: root,
    cloud,
    gateway,
    env: {
      ...process.env,
      // The test runner's own mode would allow several instances at once.
      NODE_ENV: undefined,
      DISPLAY: screen.name,
      HOME: folder,
      XDG_CONFIG_HOME: join(folder, 'config'),
      LIBRARY_DIR: join(folder, 'library'),
      MORLAVEX_BACKEND_RUNTIME: process.execPath,
      MORLAVEX_SANDBOX_DEBUG_PORT: '0',
      MORLAVEX_MCP_PORT: '0',
      ...(isTest && { MORLAVEX_SANDBOX_BROWSER_SWITCHES: WINDOW_SWITCHES.join(' ') }),
      ...cloud.settings,
    } as NodeJS.ProcessEnv,
    async remove() {
      screen.close();
      await Promise.all([cloud.close(), gateway.close()]);
      rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 });
    },
  };
}

export type Profile = Awaited<ReturnType<typeof createProfile>>;

/** Creates the profile folder of a person who has signed up and closed the application. */
async function createSignedInProfile(folder: string, moreTries = 2): Promise<void> {
  const profile = await createProfile();
  try {
    const application = await startApplication(profile);
    await signUp(application.window);
    await application.stop();
    const isWorthKeeping = (path: string) => !/Cache$|BrowserMetrics$/.test(path);
    if (hasStoredSignIn(profile)) {
      cpSync(profile.folder, folder, { recursive: true, filter: isWorthKeeping });
    } else if (moreTries > 0) await createSignedInProfile(folder, moreTries - 1);
    else throw new Error('The browser does not store who is signed in.');
  } finally {
    await profile.remove();
  }
}

/** Whether the page's storage has reached the disk. In rare cases the browser ends without writing it. */
const hasStoredSignIn = ({ userData }: Profile) =>
  globSync(join(userData, 'browser/Default/Local Storage/leveldb/*.{log,ldb}')).some((file) =>
    readFileSync(file).includes('firebase:authUser'),
  );

export interface Application {
  /** The page in the application's window. */
  window: Page;
  process: ChildProcess;
  /** What the application has written to its terminal so far. */
  log(): string;
  /** Closes the application, or kills it with `SIGKILL`. */
  stop(signal?: NodeJS.Signals): Promise<void>;
}

/** Starts the real application on a profile and waits for its window. */
export async function startApplication(profile: Profile, ...args: string[]): Promise<Application> {
  const isSignedIn = hasStoredSignIn(profile);
  const application = await startOnce(profile, ...args);
  // Under load, one browser in 300 starts without what it has stored, and has it again after the next start.
  if (!isSignedIn || (await application.window.evaluate('localStorage.length'))) return application;
  await application.stop();
  return startOnce(profile, ...args);
}

async function startOnce(profile: Profile, ...args: string[]): Promise<Application> {
  rmSync(portFileOf(profile), { force: true });
  const process = startShell(profile, ...args);
  let output = '';
  for (const stream of [process.stdout, process.stderr]) {
    stream?.setEncoding('utf8').on('data', (text) => {
      output += text;
    });
  }
  const ended = new Promise<void>((done) => process.once('exit', () => done()));
  try {
    const { browser, window } = await openWindowOf(profile, process);
    return {
      window,
      process,
      log: () => output,
      async stop(signal = 'SIGTERM') {
        process.kill(signal);
        await ended;
        await waitForBrowsersToEnd(profile);
        await browser.close().catch(() => {});
      },
    };
  } catch (error) {
    process.kill('SIGKILL');
    await waitForBrowsersToEnd(profile);
    throw new Error(`The application did not open its window:\n${output}`, { cause: error });
  }
}

/** Waits for the window of an application that is starting. */
export async function openWindowOf(profile: Profile, process?: ChildProcess) {
  const browser = await connect(portFileOf(profile), process);
  const window = await findWindow(browser);
  // If the page loads before its bridge is ready, it is loaded again.
  await window.waitForFunction(() => 'morlavex' in globalThis);
  // Animations would only keep the computer busy.
  await window.emulateMedia({ reducedMotion: 'reduce' });
  if (isTest) await removeBlur(window);
  return { browser, window };
}

export const portFileOf = ({ userData }: Profile) => join(userData, 'browser/DevToolsActivePort');

/** Starts the shell without waiting for a window, for example as a second instance. */
export function startShell({ command, startFolder, env }: Profile, ...args: string[]) {
  const [program = '', ...own] = command;
  return spawn(program, [...own, ...args], {
    cwd: startFolder,
    env,
    stdio: ['ignore', 'pipe', 'pipe'],
  });
}

/**
 * Waits until the browsers of a closed application have ended. They still write the page's storage for a
 * moment, and would create their folder again if it were removed before.
 */
export async function waitForBrowsersToEnd({ userData }: Profile) {
  const patience = Date.now() + BROWSER_PATIENCE_MS;
  for (const profile of globSync(join(userData, 'browser*'))) {
    for (let pid = browserOn(profile); pid; pid = browserOn(profile)) {
      if (Date.now() > patience) globalThis.process.kill(pid, 'SIGKILL');
      await pause(20);
    }
  }
}

async function connect(portFile: string, process?: ChildProcess) {
  while (!existsSync(portFile) || !readFileSync(portFile, 'utf8').includes('\n')) {
    if (typeof process?.exitCode === 'number') {
      throw new Error(`It ended with code ${process.exitCode}`);
    }
    await pause(20);
  }
  const [port] = readFileSync(portFile, 'utf8').split('\n');
  await giveHands();
  await untilPageIsShown(`http://127.0.0.1:${port}/json`);
  return chromium.connectOverCDP(`http://127.0.0.1:${port}`, { isLocal: true });
}

/** Waits for the page. Playwright would otherwise hear of each file that it loads, and be seconds behind. */
async function untilPageIsShown(listAddress: string) {
  for (;;) {
    const answer = await fetch(listAddress);
    const targets = (await answer.json()) as { title: string }[];
    if (targets.some(({ title }) => title === 'Morlavex')) return;
    await pause(20);
  }
}

async function findWindow(browser: Browser) {
  for (;;) {
    const pages = browser.contexts().flatMap((context) => context.pages());
    const window = pages.find((page) => page.url().includes('/dist/index.html'));
    if (window) return window;
    await pause(20);
  }
}

/** Creates an account. The sandbox accepts any address. */
export async function submitSignUp(window: Page, email = 'ada@example.com', password = 'lovelace') {
  await window.getByRole('button', { name: /create an account/i }).click();
  await window.getByLabel('Email').fill(email);
  await window.getByLabel('Password').fill(password);
  await window.getByRole('button', { name: 'Create account', exact: true }).click();
}

/** The link with which a browser signs a person in to the application. */
export async function signInLink({ cloud }: Profile, email: string, scheme = 'morlavex-dev') {
  const answer = await fetch(
    `${cloud.url}/login?source=desktop&provider=google&returnScheme=${scheme}`,
    { method: 'POST', body: new URLSearchParams({ email }), redirect: 'manual' },
  );
  const text = answer.headers.get('location') ?? (await answer.text());
  const token = decodeURIComponent(/customToken=([^"&\s<]+)/.exec(text)?.[1] ?? '');
  return { token, link: `${scheme}://auth?customToken=${token}` };
}

/** How many orders with this prompt the gateway has received. */
export async function submissions({ gateway }: Profile, prompt: string) {
  const received = await fetch(`${gateway.url}/sandbox/requests`);
  const requests = (await received.json()) as { notes: { prompt?: string } }[];
  return requests.filter(({ notes }) => notes.prompt === prompt).length;
}

/** Creates an account and waits for its canvas. */
export async function signUp(window: Page, email?: string) {
  await submitSignUp(window, email);
  await waitForCanvas(window);
}

/** Waits for the canvas. If none appears, the error says what the window shows instead. */
export async function waitForCanvas(window: Page, log = () => '') {
  try {
    await window.getByTestId('canvas').waitFor({ timeout: CANVAS_PATIENCE_MS });
  } catch (cause) {
    const text = await window.innerText('body', { timeout: 5000 }).catch(String);
    const message = `No canvas appeared. The window shows ${window.url()}:\n${text}\n${log()}`;
    throw new Error(message, { cause });
  }
}
