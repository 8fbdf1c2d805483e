/**
 * One opening of a canvas. Its changes are counted from there, so that id and version together name a
 * state of the canvas that no other window and no other day can mean.
 */
export interface Opening {
  id: string;
  version: number;
}

/**
 * Which opening saved the project as it is now. A version of Morlavex that knows nothing of openings
 * carries the field along when it saves; the revision beside it tells.
 */
export function savedBy({ opening, revision }: Record<string, unknown>): Opening | undefined {
  const { revision: saved, ...last } = (opening ?? {}) as Opening & { revision?: unknown };
  return isOpening(last) && saved === revision ? last : undefined;
}

export const isOpening = (value: unknown): value is Opening => {
  const { id, version } = (value ?? {}) as Record<string, unknown>;
  return typeof id === 'string' && typeof version === 'number';
};
