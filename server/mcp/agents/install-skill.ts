/*
 * Puts the shipped guide in place under the home directory, after checking what is already there.
 */
import { randomUUID } from 'node:crypto';
import { constants, copyFileSync, lstatSync, mkdirSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { Failure } from '../../../shared/failure.ts';
import { writeFileAtomic } from '../../utils/files.ts';

/**
 * Installs our guide where other agents look for skills. A copy that was changed is kept as a
 * backup.
 */
export function installMorlavexSkill({
  homeDir = homedir(),
  skillPath,
}: {
  homeDir?: string;
  skillPath: string;
}) {
  const shipped = readFileSync(skillPath, 'utf8');
  const path = join(homeDir, '.agents/skills/Morlavex/SKILL.md');
  mkdirSync(dirname(path), { recursive: true });
  // Links aren't followed here, so a symbolic link is refused like a folder and the file it points
  // to stays as it is.
  const existing = lstatSync(path, { throwIfNoEntry: false });
  if (existing && !existing.isFile()) {
    throw new Failure('The existing Morlavex skill is not a regular file. It was left unchanged.');
  }
  if (existing && readFileSync(path, 'utf8') !== shipped) {
    const copy = `${path}.${Date.now()}-${randomUUID().slice(0, 8)}.bak`;
    // The copy fails if the backup name is taken, and any failure here ends the call before the
    // existing guide is replaced.
    copyFileSync(path, copy, constants.COPYFILE_EXCL);
  }
  writeFileAtomic(path, shipped, { secret: true });
  return { path };
}
