import { listOf } from '../../shared/fields.ts';
import type { ImageModelEntry, VideoModelEntry } from '../../shared/providers.ts';
import { readStored } from '../backend/read-stored.ts';

export type MediaModel = ImageModelEntry | VideoModelEntry;

/** The models by provider, in the order in which the providers first appear. */
export const groupModels = (models: readonly MediaModel[]) => [
  ...Map.groupBy(
    models.filter(({ provider }) => provider !== 'google-vertex'),
    ({ provider }) => provider,
  ),
];

const STORAGE_KEY = 'morlavex.model-picker-favorites.v1';

export const readFavoriteModels = (): ReadonlySet<string> =>
  new Set(listOf<string>(readStored(STORAGE_KEY)).filter((id) => typeof id === 'string'));

export function writeFavoriteModels(ids: ReadonlySet<string>) {
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify([...ids]));
  } catch {
    // Without storage, the favourites last until the window closes.
  }
}
