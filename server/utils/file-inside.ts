import { realpathSync, statSync } from 'node:fs';
import { realpath, stat } from 'node:fs/promises';
import { isAbsolute, relative, resolve, sep } from 'node:path';

/** Whether a path is the folder itself or lies inside it. Links are not followed. */
export function isInside(folder: string, path: string) {
  const way = relative(folder, path);
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

/**
 * The real path of a file in the folder; undefined when it isn't a regular file or a link leads out
 * of the folder.
 */
export async function findFileInside(folder: string, path: string): Promise<string | undefined> {
  try {
    const [root, file] = await Promise.all([realpath(folder), realpath(resolve(folder, path))]);
    return isInside(root, file) && (await stat(file)).isFile() ? file : undefined;
  } catch {
    return undefined;
  }
}

export function findFileInsideSync(folder: string, path: string): string | undefined {
  try {
    const file = realpathSync(resolve(folder, path));
    return isInside(realpathSync(folder), file) && statSync(file).isFile() ? file : undefined;
  } catch {
    return undefined;
  }
}
