/*
 * Serves the media files of the library, and smaller previews of pictures if the query asks for a
 * width. A GET request first meets `answerPreview`, which answers it or hands it on to the route
 * for whole files. Requests that find no file end in the 404 of this router and don't reach routes
 * mounted after it.
 */
import { basename, dirname, extname } from 'node:path';
import { type RequestHandler, type Response, Router } from 'express';
import {
  CANVAS_IMAGE_PREVIEW_PARAM,
  parseCanvasImagePreviewWidth,
} from '../../shared/canvas-image-preview.ts';
import { getAssetMimeTypeForExtension } from '../../shared/media-types.ts';
import {
  getPreviewOrOriginal,
  resolveCanvasImagePreviewSource,
} from '../services/canvas-image-preview.ts';
import { findLibraryMedia } from '../services/library/library-media.ts';

export function libraryFileRoutes({ libraryDir }: { libraryDir: string }) {
  // A parameter that is present but empty still counts as asked for, and gets a 400 like any other
  // width that isn't offered. A path that is no picture of the library gets a 404, even if a file
  // exists there.
  const answerPreview: RequestHandler = async (request, response, next) => {
    const asked = request.query[CANVAS_IMAGE_PREVIEW_PARAM];
    if (asked === undefined) return next();
    const width = parseCanvasImagePreviewWidth(asked);
    if (!width) return answerText(response, 400, 'Invalid canvas image preview width');
    const sourcePath = await resolveCanvasImagePreviewSource(libraryDir, request.path);
    if (!sourcePath) return answerText(response, 404, 'Not Found');
    const preview = await getPreviewOrOriginal({ libraryDir, sourcePath, width });
    // There is no smaller version, as for a picture of 1000 pixels and a width of 1024. The next
    // route sends the original, without the cache header of previews.
    if (preview === sourcePath) return next();
    response.set('Cache-Control', 'private, max-age=300');
    sendFile(response, preview);
  };

  const routes = Router();
  // Runs before the other routes, so that previews, originals and refusals all carry these
  // headers. The first one lets pages of another origin embed the files.
  routes.use((_request, response, next) => {
    response.set({
      'Cross-Origin-Resource-Policy': 'cross-origin',
      // An SVG image opened by itself could run scripts with the rights of our own page.
      'Content-Security-Policy': 'sandbox',
    });
    next();
  });
  routes.get('/*path', answerPreview);
  routes.get('/*path', async (request, response, next) => {
    // The wildcard gives the decoded parts of the path as a list: `images/a%20b.png` becomes
    // `images/a b.png`.
    const file = await findLibraryMedia(libraryDir, request.params.path.join('/'));
    if (file) sendFile(response, file);
    else next();
  });
  routes.use((_request, response) => answerText(response, 404, 'Not Found'));
  return routes;
}

/**
 * The type is set before sending because Express keeps one that is already there. For an unknown
 * extension, the choice is left to Express.
 */
function sendFile(response: Response, path: string) {
  const type = getAssetMimeTypeForExtension(extname(path));
  if (type) response.type(type);
  // The folder is given as the root because Express refuses paths that contain a hidden folder.
  response.sendFile(basename(path), { root: dirname(path) });
}

function answerText(response: Response, status: number, text: string) {
  response.status(status).type('text').send(text);
}
