import { stat } from 'node:fs/promises';
import { messageOf } from '../../shared/failure.ts';
import { fieldsOf, stringOf } from '../../shared/fields.ts';
import { withinTime } from '../../shared/within-time.ts';
import { readJson, writeJson } from '../utils/files.ts';

/** A disk in the network that is gone may take minutes to say so. The dialog doesn't wait for it. */
const PATIENCE_MS = 1000;

export type SaveFolder = ReturnType<typeof createSaveFolder>;

/**
 * Remembers the folder where files were last saved, also for the next start. Electron would begin every dialog
 * in "Downloads".
 */
export function createSaveFolder(noteFile: string) {
  return {
    /** The folder, or undefined if nothing was saved yet or the folder can't be reached. */
    async find() {
      try {
        const folder = stringOf(fieldsOf(readJson(noteFile)).folder);
        const found = folder ? await withinTime(PATIENCE_MS, stat(folder)) : undefined;
        return found?.isDirectory() ? folder : undefined;
      } catch {
        return undefined;
      }
    },

    remember(folder: string) {
      try {
        writeJson(noteFile, { folder });
      } catch (error) {
        console.warn('[Save] The folder could not be remembered:', messageOf(error));
      }
    },
  };
}
