/*
 * Adds the library's folders to requests from the page and hands them to the stores that do the
 * work. Errors aren't caught here, so a refusal such as `Unsupported video type.` reaches the
 * message registry, which turns it into an answer for the page.
 */
import type { Handlers } from '../../shared/ipc-contracts.ts';
import {
  deleteAssetHistoryItem,
  listAssetHistory,
  type MediaFolders,
  saveAssetHistoryItem,
} from '../services/library/asset-history-store.ts';
import {
  answerDeletion,
  deleteLibraryAssetById,
  listLibraryAssets,
} from '../services/library/library-store.ts';
import { importRemoteImageAsset } from '../services/library/remote-pictures.ts';

interface Dependencies extends MediaFolders {
  /**
   * Taken out of the other folders below, so that the functions for the media history don't
   * receive it.
   */
  libraryAssetsDir: string;
}

/** The handlers for reference assets and the media history. They use the library folder directly. */
export function createLibraryAssetIpcHandlers({ libraryAssetsDir, ...folders }: Dependencies) {
  return {
    'list-library-assets': () => listLibraryAssets({ libraryAssetsDir }),
    'delete-library-asset': ({ assetId }) =>
      answerDeletion(deleteLibraryAssetById({ libraryAssetsDir, assetId })),
    'list-media-history': (page) => listAssetHistory({ ...folders, ...page }),
    'save-media': (media) => saveAssetHistoryItem({ ...folders, ...media }),
    'import-image-url': (picture) => importRemoteImageAsset({ ...folders, ...picture }),
    'delete-media': (item) => deleteAssetHistoryItem({ ...folders, ...item }),
  } satisfies Partial<Handlers>;
}
