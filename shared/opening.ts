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

/** Several saves of one opening, with no other between them: the last version and the first revision. */
interface Saver extends Opening {
  since: number;
}

/** For a project older than these, it counts as certain that nobody has put an older copy in its place. */
const MOST_SAVERS = 100;

const saversOf = ({ savers }: Record<string, unknown>): readonly Saver[] =>
  Array.isArray(savers) ? savers : [];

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

/** The last version of a canvas that the stored project contains. The opening may not know that. */
export const versionSavedBy = (openingId: string, stored: Record<string, unknown>) =>
  saversOf(stored).findLast(({ id }) => id === openingId)?.version;

/**
 * Whether the stored project was made from this earlier state of it. An older copy that was put in its
 * place was not, even if it has been saved again since.
 */
export function isMadeFrom(
  { revision, openingId }: { revision: number; openingId?: string },
  stored: Record<string, unknown>,
) {
  if (!(Number(stored.revision) > revision)) return false;
  const saver = saversOf(stored).findLast(({ since }) => since <= revision);
  return !saver || !openingId || saver.id === openingId;
}
