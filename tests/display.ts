import { spawn } from 'node:child_process';

/** Gives the tests a screen of their own where the machine has none. */
export async function setup() {
  const { DISPLAY, WAYLAND_DISPLAY } = process.env;
  if (process.platform !== 'linux' || DISPLAY || WAYLAND_DISPLAY) return;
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
  process.env.DISPLAY = `:${number}`;
  return () => screen.kill();
}
