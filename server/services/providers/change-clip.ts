import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { inTemporaryFolder } from '../../utils/temporary-folder.ts';

/**
 * The clip as `change` has written it to the second path, as a data URL. Undefined if that wrote none,
 * because the clip at the first path can stay as it is.
 */
export const changeClip = (
  base64: string,
  change: (given: string, changed: string) => Promise<boolean>,
) =>
  inTemporaryFolder('reference', async (folder) => {
    const [given, changed] = [join(folder, 'given'), join(folder, 'changed.mp4')];
    await writeFile(given, base64, 'base64');
    return (await change(given, changed))
      ? `data:video/mp4;base64,${await readFile(changed, 'base64')}`
      : undefined;
  });
