import { spawn } from 'node:child_process';

/** The environment variable that tells tests that they can open more virtual screens. */
const HAS_OWN_SCREEN = 'MORLAVEX_TEST_SCREEN';

/** Opens a virtual screen for the tests if the computer has no screen. */
export async function setup() {
  const { DISPLAY, WAYLAND_DISPLAY } = process.env;
  if (process.platform !== 'linux' || DISPLAY || WAYLAND_DISPLAY) return;
  const screen = await openScreen();
  process.env.DISPLAY = screen.name;
  process.env[HAS_OWN_SCREEN] = 'true';
  return screen.close;
}

/** Opens a virtual screen for one application. On a shared screen, applications share the clipboard. */
export const openOwnScreen = async () =>
  process.env[HAS_OWN_SCREEN] ? openScreen() : { name: process.env.DISPLAY, close() {} };

async function openScreen() {
  // The screen is so large that the pointer in its middle isn't over a window. It opens faster without 3D
  // graphics, which the browser draws by itself.
  const screen = spawn(
    'Xvfb',
    ['-displayfd', '3', '-screen', '0', '3840x2160x24', '-nolisten', 'tcp', '-extension', 'GLX'],
    { stdio: ['ignore', 'ignore', 'ignore', 'pipe'] },
  );
  const number = await new Promise((done, fail) => {
    screen.stdio[3]?.once('data', (line) => done(String(line).trim()));
    screen.once('error', fail);
    screen.once('exit', (code) => fail(new Error(`Xvfb ended with code ${code}`)));
  });
  return { name: `:${number}`, close: () => void screen.kill() };
}
