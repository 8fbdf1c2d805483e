/*
 * Gives a page previews of links, imports of their media, and the choice of the browser whose
 * cookies are used. The import module is loaded by the first request that needs it, and all routes
 * go through the same loader.
 */
import { Router } from 'express';
import { textOf } from '../../shared/fields.ts';
import type { MediaFolders } from '../services/library/asset-history-store.ts';

/**
 * Repeated calls are cheap: after the first import, the runtime returns the module it already has.
 */
const links = () => import('../services/link-import/index.ts');

/** Routes for link previews and imports, for a page that runs in a browser without the shell. */
export function linkRoutes(folders: MediaFolders) {
  const routes = Router();
  routes.post('/preview', async ({ body }, response) => {
    response.json(await (await links()).fetchPreviewWithPictures(body?.url));
  });
  routes.post('/import', async ({ body }, response) => {
    const { url, nodeId, prompt } = body ?? {};
    const order = { ...folders, url, nodeId: textOf(nodeId), prompt: textOf(prompt) };
    response.json(await (await links()).importLinkMedia(order));
  });
  routes.post('/cancel', async ({ body }, response) => {
    const { cancelLinkImport } = await links();
    // A running import is known by its node, so this has to be the `nodeId` sent with the import.
    // A missing one becomes an empty text.
    response.json({ cancelled: cancelLinkImport(String(body?.nodeId ?? '')) });
  });
  routes.get('/cookie-browsers', async (_request, response) => {
    response.json(await (await links()).listCookieBrowsers());
  });
  routes.post('/cookie-browser', async ({ body }, response) => {
    const { listCookieBrowsers, setCookieBrowserPreference } = await links();
    // Set before the list is read, so that the answer is made after the change.
    setCookieBrowserPreference(body?.browserId);
    response.json(await listCookieBrowsers());
  });
  return routes;
}
