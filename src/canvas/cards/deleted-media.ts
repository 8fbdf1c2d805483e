import { createWindowStore } from '../../backend/kept-for-account.ts';
import { mediaUrlKey } from '../../document/results/media-key.ts';

/** The files that were deleted from the library while this window was open. The browser can still show them. */
const useDeletedMedia = createWindowStore<{ keys: ReadonlySet<string> }>(() => ({
  keys: new Set(),
}));

export const useIsDeleted = (url = '') =>
  useDeletedMedia(({ keys }) => keys.size > 0 && keys.has(mediaUrlKey(url)));

export const noteDeletion = (url: string) =>
  useDeletedMedia.setState(({ keys }) => ({ keys: new Set([...keys, mediaUrlKey(url)]) }));

/** Called when the file is there again. */
export const forgetDeletion = (url: string) =>
  useDeletedMedia.setState(({ keys }) => ({
    keys: new Set([...keys].filter((key) => key !== mediaUrlKey(url))),
  }));
