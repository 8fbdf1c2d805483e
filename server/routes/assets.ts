/*
 * Connects HTTP requests to the media history: importing a picture from an address, saving,
 * uploading, listing and deleting. Each handler takes named values from the path, query or body
 * and passes them to the store together with the media folders. Uploads differ from the rest,
 * since their body is read as a stream and has to be used up before the handler ends.
 */
import { finished } from 'node:stream/promises';
import { Router } from 'express';
import { Failure } from '../../shared/failure.ts';
import { textOf } from '../../shared/fields.ts';
import type { MediaType } from '../../shared/library-documents.ts';
import {
  deleteAssetHistoryItem,
  listAssetHistory,
  type MediaFolders,
  saveAssetHistoryItem,
  saveAssetStream,
} from '../services/library/asset-history-store.ts';
import { importRemoteImageAsset } from '../services/library/remote-pictures.ts';
import { loggingFailures } from './logged-failures.ts';
import { wholeNumber } from './whole-number.ts';

/**
 * Types the path parameters for the handlers. At run time both are plain text from the path and go
 * to the store as they are.
 */
interface ItemAddress {
  type: MediaType;
  id: string;
}

/** Routes of the media history, for a page that runs in a browser without the shell. */
export function assetRoutes(folders: MediaFolders) {
  const routes = Router();
  routes.post(
    '/images/import-url',
    loggingFailures(
      'Import remote image error:',
      async ({ body: { url, prompt } = {} }, response) => {
        const address = textOf(url);
        if (!address) throw new Failure('Image URL is required');
        response.json(await importRemoteImageAsset({ ...folders, url: address, prompt }));
      },
      { status: 400 },
    ),
  );
  routes.post(
    '/:type',
    loggingFailures<Pick<ItemAddress, 'type'>>(
      'Save asset error:',
      async ({ params: { type }, body = {} }, response) => {
        // Fields are picked by name, because spreading the whole body after the folders could
        // replace a folder with a value of the same name.
        const { data, prompt, metadata, isListed } = body;
        const item = { type, data, prompt, metadata, isListed };
        response.json(await saveAssetHistoryItem({ ...folders, ...item }));
      },
      { ownStatus: true },
    ),
  );
  // Files are sent as they are: as a data URL, a long video would take up the page's memory several
  // times over.
  routes.post(
    '/:type/file',
    loggingFailures<Pick<ItemAddress, 'type'>>(
      'Upload asset error:',
      async (request, response) => {
        const { type } = request.params;
        const mimeType = request.get('content-type') ?? '';
        // The body is the file itself, so the prompt travels in the query. A missing one becomes
        // an empty text.
        const prompt = String(request.query.prompt ?? '');
        // By default, leaving the iterator early destroys the request. The upload could then not
        // be read to its end below, and the answer might never arrive.
        const parts = request.iterator({ destroyOnReturn: false });
        try {
          response.json(await saveAssetStream({ ...folders, type, mimeType, prompt, parts }));
        } finally {
          // Read the rest of the upload, since a browser shows the answer only after it has sent
          // everything.
          await finished(request.resume()).catch(() => {});
        }
      },
      { ownStatus: true },
    ),
  );
  routes.get(
    '/:type',
    loggingFailures<Pick<ItemAddress, 'type'>>(
      'List assets error:',
      ({ params: { type }, query }, response) => {
        // Query values arrive as text, so both are converted before the store uses them for
        // paging.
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
