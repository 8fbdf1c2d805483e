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
