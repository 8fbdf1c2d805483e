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

/** A small disk of its own, where this machine lets us have one. */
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
    /** Leaves not a byte, or as many as are asked for. */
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
    /** Whoever is just ending may still have a file open. */
    remove() {
      execFileSync('umount', ['--lazy', folder]);
      rmdirSync(folder);
    },
  };
}
