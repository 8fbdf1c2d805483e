import { execFileSync } from 'node:child_process';
import {
  closeSync,
  fstatSync,
  ftruncateSync,
  mkdtempSync,
  openSync,
  rmdirSync,
  rmSync,
  writeSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** Mounts a small disk that a test can fill. Undefined if this computer doesn't allow it. */
export function mountSmallDisk(size = '512k') {
  const folder = mkdtempSync(join(tmpdir(), 'morlavex-disk-'));
  try {
    const options = ['-t', 'tmpfs', '-o', `size=${size}`];
    execFileSync('mount', [...options, 'tmpfs', folder], { stdio: 'ignore' });
  } catch {
    rmdirSync(folder);
    return undefined;
  }
  const filling = join(folder, 'filling');
  return {
    folder,
    /** Fills the disk, except for the spare bytes. */
    fill(spare = 0) {
      const file = openSync(filling, 'w');
      try {
        for (;;) writeSync(file, Buffer.alloc(4096));
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'ENOSPC') throw error;
        ftruncateSync(file, fstatSync(file).size - spare);
      } finally {
        closeSync(file);
      }
    },
    makeRoom: () => rmSync(filling),
    /** Unmounts the disk, even if a process that is ending still has a file open. */
    remove() {
      execFileSync('umount', ['--lazy', folder]);
      rmdirSync(folder);
    },
  };
}
