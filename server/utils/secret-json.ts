import { chmodSync, mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { type Fields, isObject } from '../../shared/fields.ts';
import { DamagedFile, keepDamagedCopy, readJson, writeFileAtomic } from './files.ts';

export type Section = Fields;

/**
 * Reads a configuration file with credentials, which is a JSON object that only its owner can read.
 * A missing file counts as empty. Errors never contain the file's content.
 */
export function readSecretJson(path: string): Section {
  try {
    const content = readJson(path) ?? {};
    if (isObject(content)) return content;
  } catch (error) {
    if (!(error instanceof DamagedFile)) throw error;
  }
  throw new DamagedFile(path, 'it holds no settings');
}

/**
 * Changes a configuration file with credentials. `change` returns the new content, or undefined to
 * leave the file as it is. A damaged file is copied aside first. If the file can't be read, the
 * change fails, so that no keys are lost.
 */
export function changeSecretJson(path: string, change: (content: Section) => Section | undefined) {
  let isDamaged = false;
  let content: Section = {};
  try {
    content = readSecretJson(path);
  } catch (error) {
    if (!(error instanceof DamagedFile)) throw error;
    isDamaged = true;
  }
  const changed = change(content);
  if (!changed) return;
  if (isDamaged) {
    const copy = keepDamagedCopy(path);
    chmodSync(copy, 0o600);
    console.warn(`[Config] ${path} was damaged; it was kept as ${copy}`);
  }
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  writeFileAtomic(path, `${JSON.stringify(changed, null, 2)}\n`, { secret: true });
}
