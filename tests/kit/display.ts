import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { globSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { makeOnce } from './run-folder.ts';

/** The environment variable that tells tests that they can open more virtual screens. */
const HAS_OWN_SCREEN = 'MORLAVEX_TEST_SCREEN';

/** Opens a virtual screen for the tests if the computer has no screen. */
export async function setup() {
  const { DISPLAY, WAYLAND_DISPLAY } = process.env;
  if (process.platform !== 'linux' || DISPLAY || WAYLAND_DISPLAY) return;
  const screen = await openScreen();
  process.env.DISPLAY = screen.name;
  process.env[HAS_OWN_SCREEN] = 'true';
  return () => {
    screen.close();
    for (const file of globSync(join(tmpdir(), 'shared-screen-*/pid'))) {
      process.kill(Number(readFileSync(file, 'utf8')));
    }
  };
}

/** Whether an application uses the screen that this test worker keeps. */
let isInUse = false;

/**
 * Opens a virtual screen for one application. On a shared screen, applications share the clipboard. As a
 * screen takes long to start, each test worker keeps one for the applications that follow.
 */
export async function openOwnScreen() {
  if (!process.env[HAS_OWN_SCREEN]) return { name: process.env.DISPLAY, close() {} };
  if (isInUse || !process.env.VITEST_POOL_ID) return openScreen();
  isInUse = true;
  const folder = await makeOnce(`screen-${process.env.VITEST_POOL_ID}`, async (folder) => {
    const { name, pid } = await openScreen({ isKept: true });
    writeFileSync(join(folder, 'pid'), String(pid));
    writeFileSync(join(folder, 'name'), name);
  });
  return {
    name: readFileSync(join(folder, 'name'), 'utf8'),
    close() {
      isInUse = false;
    },
  };
}

/** Opens a virtual screen. It ends with this process, unless it is kept. */
async function openScreen({ isKept = false } = {}) {
  // The screen is so large that the pointer in its middle isn't over a window.
  const size = ['-screen', '0', '3840x2160x24'];
  const screen = spawn('Xvfb', ['-displayfd', '3', ...size, '-nolisten', 'tcp', '-noreset'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
    detached: isKept,
  });
  const failed = new AbortController();
  screen.once('exit', (code) => failed.abort(new Error(`Xvfb ended with code ${code}`)));
  const [line] = await once(screen.stdio[3]!, 'data', { signal: failed.signal });
  if (isKept) {
    screen.unref();
    screen.stdio[3]!.destroy();
  }
  return { name: `:${String(line).trim()}`, pid: screen.pid, close: () => void screen.kill() };
}
