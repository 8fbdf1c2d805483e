import type { ImageModelEntry, VideoModelEntry } from '../../shared/providers.ts';

export type MediaModel = ImageModelEntry | VideoModelEntry;

/** The models by provider, in the order in which the providers first appear. */
export const groupModels = (models: readonly MediaModel[]) => [
  ...Map.groupBy(
    models.filter(({ provider }) => provider !== 'google-vertex'),
    ({ provider }) => provider,
  ),
];

const STORAGE_KEY = 'morlavex.model-picker-favorites.v1';

export function readFavoriteModels(): ReadonlySet<string> {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(STORAGE_KEY) ?? '[]');
    return new Set(Array.isArray(stored) ? stored.filter((id) => typeof id === 'string') : []);
  } catch {
    return new Set();
  }
}

export function writeFavoriteModels(ids: ReadonlySet<string>) {
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify([...ids]));
  } catch {
    // Without storage, the favourites last until the window closes.
  }
}
