import { spawn } from 'node:child_process';

/** Tells the tests that they may open further screens. */
const HAS_OWN_SCREEN = 'MORLAVEX_TEST_SCREEN';

/** Gives the tests a screen of their own where the machine has none. */
export async function setup() {
  const { DISPLAY, WAYLAND_DISPLAY } = process.env;
  if (process.platform !== 'linux' || DISPLAY || WAYLAND_DISPLAY) return;
  const screen = await openScreen();
  process.env.DISPLAY = screen.name;
  process.env[HAS_OWN_SCREEN] = 'true';
  return screen.close;
}

/** For one application alone: those that share a screen paste what another one has copied. */
export const openOwnScreen = async () =>
  process.env[HAS_OWN_SCREEN] ? openScreen() : { name: process.env.DISPLAY, close() {} };

async function openScreen() {
  // So large that its pointer, which rests in the middle, is on no window.
  const screen = spawn(
    'Xvfb',
    ['-displayfd', '3', '-screen', '0', '3840x2160x24', '-nolisten', 'tcp'],
    { stdio: ['ignore', 'ignore', 'ignore', 'pipe'] },
  );
  const number = await new Promise((done, fail) => {
    screen.stdio[3]?.once('data', (line) => done(String(line).trim()));
    screen.once('error', fail);
    screen.once('exit', (code) => fail(new Error(`Xvfb ended with code ${code}`)));
  });
  return { name: `:${number}`, close: () => void screen.kill() };
}
