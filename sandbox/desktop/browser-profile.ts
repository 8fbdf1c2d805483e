import { existsSync, readFileSync, readlinkSync, rmSync } from 'node:fs';
import { join } from 'node:path';

/** Whether a browser is using this profile. Only one can use it at a time. */
export function isInUse(profile: string) {
  if (process.platform !== 'win32') return browserOn(profile) !== undefined;
  try {
    const lock = join(profile, 'lockfile');
    if (existsSync(lock)) rmSync(lock);
    return false;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EBUSY';
  }
}

/** The pid of the browser that is using this profile. On Windows, it can't be found out. */
export function browserOn(profile: string) {
  try {
    const pid = Number(readlinkSync(join(profile, 'SingletonLock')).split('-').at(-1));
    if (process.platform !== 'linux') return process.kill(pid, 0) ? pid : undefined;
    // After a crash of the computer, another program can have the same pid.
    return readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes(profile) ? pid : undefined;
  } catch {
    return undefined;
  }
}
