import { Router } from 'express';
import {
  answerDeletion,
  deleteLibraryAssetById,
  listLibraryAssets,
} from '../services/library-assets.ts';
import { loggingFailures } from './logged-failures.ts';

export function libraryAssetRoutes({ libraryAssetsDir }: { libraryAssetsDir: string }) {
  const routes = Router();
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
        const deletion = deleteLibraryAssetById({ libraryAssetsDir, assetId: params.id });
        response.json(answerDeletion(deletion));
      },
      { ownStatus: true },
    ),
  );
  return routes;
}
