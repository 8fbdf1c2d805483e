import { chmodSync, mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { DamagedFile, keepDamagedCopy, readJson, writeFileAtomic } from './files.ts';

export type Section = Record<string, unknown>;

export const isSection = (value: unknown): value is Section =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/**
 * A file of the configuration folder that holds credentials: one JSON object, for its owner's eyes
 * only. A missing file holds nothing; the errors of a damaged or unreadable one never quote it.
 */
export function readSecretJson(path: string): Section {
  try {
    const content = readJson(path) ?? {};
    if (isSection(content)) return content;
  } catch (error) {
    if (!(error instanceof DamagedFile)) throw error;
  }
  throw new DamagedFile(`${path} is damaged`);
}

/**
 * Writes what `change` makes of the content, or nothing when it answers nothing. A damaged file is
 * kept beside the new one; one that cannot be read fails the change, rather than losing its keys.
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
