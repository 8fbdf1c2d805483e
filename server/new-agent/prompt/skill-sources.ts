import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { APPLICATION_FOLDER } from '../../application-folder.ts';

/** The notes on which the skills for quickly changing services are based. */
const SOURCES = [
  'src/agent-skills/notes/seedance-2-model.md',
  'src/agent-skills/notes/seedance-2-services.md',
];
const MAX_AGE_DAYS = 30;
const DAY_MS = 24 * 60 * 60 * 1000;

/** Checks that all notes were compared with their services recently. */
export function evaluateSkillSourceFreshness(now = new Date(), folder = APPLICATION_FOLDER) {
  const errors: string[] = [];
  const checked = SOURCES.map((path) => {
    const retrievedDate = retrievalDate(join(folder, path));
    const ageDays = retrievedDate
      ? Math.floor((now.getTime() - Date.parse(retrievedDate)) / DAY_MS)
      : undefined;
    if (ageDays === undefined) errors.push(`${path} is missing Retrieved: YYYY-MM-DD`);
    else if (!(ageDays <= MAX_AGE_DAYS))
      errors.push(`${path} is stale: retrieved ${retrievedDate}`);
    return { path, retrievedDate, ageDays };
  });
  return { ok: errors.length === 0, errors, checked, maxAgeDays: MAX_AGE_DAYS };
}

function retrievalDate(path: string) {
  try {
    return /^Retrieved: (\d{4}-\d{2}-\d{2})\s*$/m.exec(readFileSync(path, 'utf8'))?.[1];
  } catch {
    // An installed application doesn't contain the notes.
    return undefined;
  }
}
