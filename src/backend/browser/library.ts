/*
 * Turns the page's requests about blueprints, reference assets and media history into HTTP calls
 * to the backend. Each handler builds an address, adds a body where there is something to send,
 * and returns the promise of `askBackend` unchanged, so nothing is cached here and failures go on
 * to the caller. Where an id or media type already picks the address, the updates and `save-media`
 * take it out of the payload and send only the remaining fields as the body.
 */
import { askBackend } from './ask-backend.ts';
import type { BrowserHandlers } from './browser-handlers.ts';

/**
 * Encoding keeps an id within one path segment: `a/b` becomes `/api/blueprints/a%2Fb` and can't
 * address a deeper route.
 */
const blueprintPath = (id: string) => `/api/blueprints/${encodeURIComponent(id)}`;
/**
 * Serves changes and deletions. Listing and saving use `/api/library` itself, as neither has an
 * asset id to put in the address.
 */
const assetPath = (id: string) => `/api/library/${encodeURIComponent(id)}`;

/** The handlers for blueprints, reference assets and the media history. */
export const libraryHandlers = {
  'list-blueprints': () => askBackend('/api/blueprints', { fallback: 'Failed to load blueprints' }),
  'create-blueprint': (body) =>
    askBackend('/api/blueprints', { body, fallback: 'Failed to save blueprint' }),
  'get-blueprint': ({ blueprintId }) =>
    askBackend(blueprintPath(blueprintId), { fallback: 'Failed to load blueprint' }),
  'update-blueprint': ({ blueprintId, ...body }) =>
    askBackend(blueprintPath(blueprintId), {
      method: 'PATCH',
      body,
      fallback: 'Failed to update blueprint',
    }),
  'delete-blueprint': ({ blueprintId }) =>
    askBackend(blueprintPath(blueprintId), {
      method: 'DELETE',
      fallback: 'Failed to delete blueprint',
    }),

  'list-library-assets': () => askBackend('/api/library', { fallback: 'Failed to load library' }),
  'save-library-asset': (body) =>
    askBackend('/api/library', { body, fallback: 'Failed to save library asset' }),
  'update-library-asset': ({ assetId, ...body }) =>
    askBackend(assetPath(assetId), {
      method: 'PATCH',
      body,
      fallback: 'Failed to save library asset',
    }),
  'delete-library-asset': ({ assetId }) =>
    askBackend(assetPath(assetId), {
      method: 'DELETE',
      fallback: 'Failed to delete library asset',
    }),

  'list-media-history': ({ type, limit = 0, offset = 0 }) =>
    askBackend(`/api/assets/${type}?limit=${limit}&offset=${offset}`, {
      fallback: 'Failed to load asset history',
    }),
  'save-media': ({ type, ...body }) =>
    askBackend(`/api/assets/${type}`, { body, fallback: 'Failed to save asset history item' }),
  'import-image-url': ({ url, prompt = '' }) =>
    askBackend('/api/assets/images/import-url', {
      body: { url, prompt },
      fallback: 'Failed to import dropped image',
    }),
  'delete-media': ({ type, assetId }) =>
    askBackend(`/api/assets/${type}/${encodeURIComponent(assetId)}`, {
      method: 'DELETE',
      fallback: 'Failed to delete asset history item',
    }),
} satisfies BrowserHandlers;
