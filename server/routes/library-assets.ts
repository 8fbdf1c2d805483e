/*
 * Saves, changes, lists and deletes the reference assets of the library. The handlers take the
 * request apart and leave the work to the services; `loggingFailures` around them logs what is
 * thrown and turns it into the answer, so the handlers write only the successful one.
 */
import { Router } from 'express';
import type { AppLocals } from '../app-locals.ts';
import {
  answerDeletion,
  deleteLibraryAssetById,
  listLibraryAssets,
} from '../services/library/library-store.ts';
import { resolveGeminiApiKey } from '../services/provider-key-resolver.ts';
import { replaceAssetPicture } from '../services/reference-assets/replace-picture.ts';
import {
  type LibraryFolders,
  saveReferenceAsset,
} from '../services/reference-assets/save-asset.ts';
import { loggingFailures } from './logged-failures.ts';

export function libraryAssetRoutes(folders: LibraryFolders, appLocals: AppLocals) {
  const { libraryAssetsDir } = folders;
  const routes = Router();
  // A missing body becomes an empty object, so that the service gets to say what is lacking.
  routes.post(
    '/',
    loggingFailures(
      'Save to library error:',
      async ({ body = {} }, response) => {
        // Resolved anew for each save and not once at the start, so that it follows the current
        // settings.
        const key = resolveGeminiApiKey(appLocals);
        const asset = await saveReferenceAsset(folders, body, key);
        response.json({ success: true, asset });
      },
      { ownStatus: true },
    ),
  );
  routes.patch(
    '/:id',
    loggingFailures<{ id: string }>(
      'Update library asset error:',
      async ({ params, body = {} }, response) => {
        const asset = await replaceAssetPicture(libraryAssetsDir, params.id, body);
        response.json({ success: true, asset });
      },
      { ownStatus: true },
    ),
  );
  // Without `ownStatus`, a failed listing is answered with 500, whatever status the error carries.
  routes.get(
    '/',
    loggingFailures('List library error:', (_request, response) => {
      response.json(listLibraryAssets({ libraryAssetsDir }));
    }),
  );
  routes.delete(
    '/:id',
    loggingFailures<{ id: string }>(
      'Delete library asset error:',
      ({ params }, response) => {
        // No status is set here: for an unknown id, the 404 comes from an error thrown on the way,
        // which `ownStatus` passes on.
        const deletion = deleteLibraryAssetById({ libraryAssetsDir, assetId: params.id });
        response.json(answerDeletion(deletion));
      },
      { ownStatus: true },
    ),
  );
  return routes;
}
