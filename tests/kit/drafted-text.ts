import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Profile } from './application.ts';

/** The drafts of all projects: what the application would find again if it ended now. */
export function draftedText({ userData }: Profile) {
  const folder = join(userData, 'drafts');
  const drafts = readdirSync(folder).filter((name) => name.endsWith('.draft'));
  return drafts.map((name) => readFileSync(join(folder, name), 'utf8')).join();
}
