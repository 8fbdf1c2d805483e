import { existsSync, readFileSync, readlinkSync, rmSync } from 'node:fs';
import { join } from 'node:path';

/** Whether a browser works on this profile: another one must not. */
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

/** The process of the browser that works on this profile. Windows doesn't tell. */
export function browserOn(profile: string) {
  try {
    const pid = Number(readlinkSync(join(profile, 'SingletonLock')).split('-').at(-1));
    if (process.platform !== 'linux') return process.kill(pid, 0) ? pid : undefined;
    // After a crash of the computer another program may have this process number.
    return readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes(profile) ? pid : undefined;
  } catch {
    return undefined;
  }
}
