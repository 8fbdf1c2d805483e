import { listOf } from './fields.ts';

/**
 * One opening of a canvas in one window, with the number of changes made since then. Id and version
 * together identify a state of the canvas for certain.
 */
export interface Opening {
  id: string;
  version: number;
}

/**
 * The opening that saved the project in its current revision. Undefined when an older version of
 * Morlavex saved it since: such a version copies the field unchanged, so its revision no longer
 * matches.
 */
export function openingThatSaved({
  opening,
  revision,
}: Record<string, unknown>): Opening | undefined {
  const { revision: saved, ...last } = (opening ?? {}) as Opening & { revision?: unknown };
  return isOpening(last) && saved === revision ? last : undefined;
}

export const isOpening = (value: unknown): value is Opening => {
  const { id, version } = (value ?? {}) as Record<string, unknown>;
  return typeof id === 'string' && typeof version === 'number';
};

/** Saves in a row by the same opening: the version of the last one, and the revision of the first. */
interface Saver extends Opening {
  since: number;
}

/** How many savers a project remembers. `isMadeFrom` accepts every state from before them. */
const MOST_SAVERS = 100;

const saversOf = ({ savers }: Record<string, unknown>): readonly Saver[] => listOf(savers);

/** The openings that have saved a project, together with the one that saves it now. */
export function addSaver(
  stored: Record<string, unknown>,
  { id, version }: Opening,
  revision: number,
): readonly Saver[] {
  const known = saversOf(stored);
  const last = known.at(-1);
  const isSame = last?.id === id;
  const others = isSame ? known.slice(0, -1) : known;
  return [...others, { id, version, since: isSame ? last.since : revision }].slice(-MOST_SAVERS);
}

/**
 * The last version of the opening's canvas that the stored project contains. If the answer to its last save
 * was lost, the opening itself doesn't know that.
 */
export const versionSavedBy = (openingId: string, stored: Record<string, unknown>) =>
  saversOf(stored).findLast(({ id }) => id === openingId)?.version;

/**
 * Whether the stored project goes back to this earlier state. False if somebody has put an older copy of
 * the file in its place, even if that was saved again since.
 */
export function isMadeFrom(
  { revision, openingId }: { revision: number; openingId?: string },
  stored: Record<string, unknown>,
) {
  if (!(Number(stored.revision) > revision)) return false;
  const saver = saversOf(stored).findLast(({ since }) => since <= revision);
  return !saver || !openingId || saver.id === openingId;
}
