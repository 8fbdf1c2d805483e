import { Router } from 'express';
import type { MediaType } from '../../shared/library-documents.ts';
import {
  deleteAssetHistoryItem,
  listAssetHistory,
  type MediaFolders,
  saveAssetHistoryItem,
} from '../services/media-history.ts';
import { loggingFailures } from './logged-failures.ts';
import { wholeNumber } from './whole-number.ts';

interface ItemAddress {
  type: MediaType;
  id: string;
}

/** The media history, for a page that runs without the shell. */
export function assetRoutes(folders: MediaFolders) {
  const routes = Router();
  routes.post(
    '/:type',
    loggingFailures<Pick<ItemAddress, 'type'>>(
      'Save asset error:',
      async ({ params: { type }, body = {} }, response) => {
        const { data, prompt, metadata } = body;
        response.json(await saveAssetHistoryItem({ ...folders, type, data, prompt, metadata }));
      },
      { ownStatus: true },
    ),
  );
  routes.get(
    '/:type',
    loggingFailures<Pick<ItemAddress, 'type'>>(
      'List assets error:',
      ({ params: { type }, query }, response) => {
        const page = { limit: wholeNumber(query.limit), offset: wholeNumber(query.offset) };
        response.json(listAssetHistory({ ...folders, type, ...page }));
      },
      { ownStatus: true },
    ),
  );
  routes.delete(
    '/:type/:id',
    loggingFailures<ItemAddress>(
      'Delete asset error:',
      ({ params: { type, id } }, response) => {
        response.json(deleteAssetHistoryItem({ ...folders, type, assetId: id }));
      },
      { ownStatus: true },
    ),
  );
  return routes;
}
