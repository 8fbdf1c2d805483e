import { randomUUID } from 'node:crypto';
import { existsSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { messageOf } from '../../shared/failure.ts';
import { withFolderLock } from './files.ts';

/** The running processes that use the same library. */
export interface LivingProcesses {
  /** The name of this process. Undefined when it could not get one, for example on a full disk. */
  own?: string;
  /** Whether the process with this name is still running. */
  isRunning(name: string): boolean;
}

export const NO_OTHER_PROCESS: LivingProcesses = { isRunning: () => false };

/**
 * Gives this process a name, by which others can check whether it is still running. Each process locks
 * a file with its name while it runs, and the system unlocks it even after a crash. A pid wouldn't be
 * enough, because a later process can get the same one.
 */
export function joinLivingProcesses(libraryDir: string): LivingProcesses {
  const folder = join(libraryDir, '.processes');
  const isRunning = (name: string) => {
    const path = join(folder, name);
    if (!/^[\w-]+$/.test(name) || !existsSync(path)) return false;
    const lock = tryToLock(path);
    lock?.close();
    return !lock;
  };
  try {
    const own = randomUUID();
    // The folder is locked, so that no other process removes the new file before it is locked.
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

/**
 * Locks a file until the lock is closed or this process ends. Undefined when another process holds the
 * lock, or when the file can't be opened to find out.
 */
export function tryToLock(path: string) {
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
