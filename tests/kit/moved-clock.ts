import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const { MOVED_CLOCK_FILE } = process.env;

// When this module is loaded before a program, it changes the program's clock by the time in the file.
if (MOVED_CLOCK_FILE) {
  const { now } = Date;
  const movedNow = () => now() + Number(readFileSync(MOVED_CLOCK_FILE, 'utf8'));
  globalThis.Date = new Proxy(Date, {
    construct: (Real, given, target) =>
      Reflect.construct(Real, given.length > 0 ? given : [movedNow()], target),
  });
  Date.now = movedNow;
}

/** Creates a movable clock for all Node programs that get its environment. Timers aren't affected. */
export function createMovedClock(folder: string) {
  const file = join(folder, 'moved-clock');
  let moved = 0;
  const move = (ms: number) => {
    moved += ms;
    writeFileSync(file, `${moved}`);
  };
  move(0);
  const options = `--import=${new URL(import.meta.url).href}`;
  return { move, environment: { MOVED_CLOCK_FILE: file, NODE_OPTIONS: options } };
}
