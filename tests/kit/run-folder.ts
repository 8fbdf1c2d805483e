import { existsSync, mkdirSync, mkdtempSync, renameSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';

/** Gives the run a temporary folder of its own, so that it leaves nothing behind, however it ends. */
export function setup() {
  const variable = process.platform === 'win32' ? 'TEMP' : 'TMPDIR';
  // Short, since browsers open sockets in it, whose paths may have about a hundred characters.
  const folder = mkdtempSync(join(tmpdir(), 'mx-'));
  process.env[variable] = folder;
  return () => rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
}

/** A folder for all tests of the run, filled by the first that asks for it. */
export async function madeOnce(name: string, fill: (folder: string) => Promise<unknown>) {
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

/** Whether nobody else fills it yet. */
function begin(part: string) {
  try {
    mkdirSync(part);
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false;
    throw error;
  }
}
