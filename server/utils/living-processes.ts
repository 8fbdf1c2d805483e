import { randomUUID } from 'node:crypto';
import { existsSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { messageOf } from '../../shared/failure.ts';
import { withFolderLock } from './files.ts';

/** Tells apart the processes that work on the same library. */
export interface LivingProcesses {
  /** The name of this process. Undefined when it could not get one, for example on a full disk. */
  own?: string;
  /** Whether the process with this name is still running. */
  isRunning(name: string): boolean;
}

export const NO_OTHER_PROCESS: LivingProcesses = { isRunning: () => false };

/**
 * Gives this process a name, and tells whether the others are still running. Each process keeps a
 * file with its name locked as long as it lives, and the system unlocks it even after a crash. The
 * number that the system gives a process would not do, since a later process may get the same one.
 */
export function joinLivingProcesses(folder: string): LivingProcesses {
  const isRunning = (name: string) => {
    const path = join(folder, name);
    if (!/^[\w-]+$/.test(name) || !existsSync(path)) return false;
    const lock = tryToLock(path);
    lock?.close();
    return !lock;
  };
  try {
    const own = randomUUID();
    // Nobody may take the new file for one that was left behind before it is locked.
    const lock = withFolderLock(folder, () => {
      for (const name of readdirSync(folder)) {
        if (!name.startsWith('.') && !isRunning(name)) rmSync(join(folder, name), { force: true });
      }
      return tryToLock(join(folder, own));
    });
    if (!lock) return { isRunning };
    // Without this reference, the lock would end with the next garbage collection.
    process.once('exit', () => lock.close());
    return { own, isRunning: (name) => name === own || isRunning(name) };
  } catch (error) {
    console.warn('[Startup] This process could not be given a name:', messageOf(error));
    return { isRunning };
  }
}

/** Undefined when another process holds the lock, or when the file can't be opened to find out. */
function tryToLock(path: string) {
  let lock: DatabaseSync | undefined;
  try {
    lock = new DatabaseSync(path, { timeout: 0 });
    lock.exec('PRAGMA journal_mode = MEMORY; BEGIN IMMEDIATE');
    return lock;
  } catch {
    lock?.close();
    return undefined;
  }
}
