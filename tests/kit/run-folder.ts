import { existsSync, mkdirSync, mkdtempSync, renameSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';

/** Creates a temporary folder for the whole test run, which is removed at its end. */
export function setup() {
  const variable = process.platform === 'win32' ? 'TEMP' : 'TMPDIR';
  // The name is short, because browsers open sockets there, and their paths can have only about 100
  // characters.
  const folder = mkdtempSync(join(tmpdir(), 'mx-'));
  process.env[variable] = folder;
  return () => rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
}

/** Returns a folder that all tests of the run share. The first test that needs it fills it. */
export async function makeOnce(name: string, fill: (folder: string) => Promise<unknown>) {
  const folder = join(tmpdir(), `shared-${name}`);
  const part = `${folder}.part`;
  while (!existsSync(folder)) {
    if (!begin(part)) {
      await pause(50);
      continue;
    }
    try {
      if (existsSync(folder)) break;
      await fill(part);
      renameSync(part, folder);
    } finally {
      rmSync(part, { recursive: true, force: true });
    }
  }
  return folder;
}

/** Creates the folder. Returns false if another test is already filling it. */
function begin(part: string) {
  try {
    mkdirSync(part);
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false;
    throw error;
  }
}
