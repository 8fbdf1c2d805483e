import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { extname, relative, resolve } from 'node:path';
import { Readable } from 'node:stream';
import type { Protocol } from 'electron';
import { findLibraryMedia } from '../server/services/library/library-media.ts';
import { findFileInside, isInside } from '../server/utils/file-inside.ts';
import {
  CANVAS_IMAGE_PREVIEW_PARAM,
  parseCanvasImagePreviewWidth,
} from '../shared/canvas-image-preview.ts';
import { messageOf } from '../shared/failure.ts';
import { getAssetMimeTypeForExtension } from '../shared/media-types.ts';
import { type ByteRange, parseByteRange } from './byte-range.ts';

const CHUNK_BYTES = 256 * 1024;

const SHARED_HEADERS = {
  // The page draws pictures of the library onto canvases and reads them back.
  'Access-Control-Allow-Origin': '*',
  // An SVG image that is opened by itself could run scripts.
  'Content-Security-Policy': 'sandbox',
};

interface Sources {
  libraryDir: string;
  /** The folder of the built page, with its sample pictures and sounds. */
  pageDir: string;
  /**
   * Finds the file that shows a picture in the given width; no path when there is no such picture.
   */
  findPreview(preview: { path: string; width: number }): Promise<{ path?: string }>;
}

/**
 * Answers `app://library/…` with media of the library and `app://page/…` with files of the built
 * page. The files are only streamed here: another process makes the previews.
 */
export function registerAppProtocol(protocol: Pick<Protocol, 'handle'>, sources: Sources) {
  protocol.handle('app', (request) =>
    answer(sources, request).catch(() => refuse(request, 400, 'Bad Request')),
  );
}

async function answer({ libraryDir, pageDir, findPreview }: Sources, request: Request) {
  const { host, pathname, searchParams } = new URL(request.url);
  const name = decodeURIComponent(pathname.replace(/^\/+/, ''));
  if (host === 'page') {
    const own = await findFileInside(pageDir, name);
    return own ? answerFile(request, own, 'no-cache') : refuse(request, 404, 'Not Found');
  }
  if (host !== 'library') return refuse(request, 404, 'Not Found');
  const path = resolve(libraryDir, name);
  if (!isInside(libraryDir, path)) return refuse(request, 403, 'Forbidden');
  const file = await findLibraryMedia(libraryDir, relative(libraryDir, path));
  if (!file) return refuse(request, 404, 'Not Found');

  const preview = searchParams.get(CANVAS_IMAGE_PREVIEW_PARAM);
  if (preview === null) return answerFile(request, file, 'no-cache');
  const width = parseCanvasImagePreviewWidth(preview);
  if (!width) return refuse(request, 400, 'Bad Request');
  try {
    const shown = await findPreview({ path: pathname, width });
    if (!shown.path) return refuse(request, 404, 'Not Found');
    return await answerFile(request, shown.path, 'private, max-age=300');
  } catch (error) {
    console.warn('[Canvas Preview] Falling back to original:', messageOf(error));
    // The original must not be cached in place of the preview, which the next request may find.
    return answerFile(request, file, 'no-cache');
  }
}

async function answerFile(request: Request, path: string, cacheControl: string) {
  const { size } = await stat(path);
  const headers = {
    'Accept-Ranges': 'bytes',
    'Content-Type': getAssetMimeTypeForExtension(extname(path)) ?? 'application/octet-stream',
    'Cache-Control': cacheControl,
  };
  const asked = request.headers.get('range');
  if (asked === null) {
    return respond(request, 200, { ...headers, 'Content-Length': `${size}` }, () =>
      size > 0 ? streamFile(path) : null,
    );
  }
  const range = parseByteRange(asked, size);
  if (range === undefined) return refuse(request, 400, 'Bad Request', headers);
  if (range === null) {
    const none = { ...headers, 'Content-Range': `bytes */${size}` };
    return refuse(request, 416, 'Requested Range Not Satisfiable', none);
  }
  const { start, end } = range;
  const part = {
    ...headers,
    'Content-Length': `${end - start + 1}`,
    'Content-Range': `bytes ${start}-${end}/${size}`,
  };
  return respond(request, 206, part, () => streamFile(path, range));
}

const streamFile = (path: string, range?: ByteRange) =>
  Readable.toWeb(createReadStream(path, { ...range, highWaterMark: CHUNK_BYTES }));

const refuse = (request: Request, status: number, text: string, headers = {}) =>
  respond(request, status, { 'Content-Type': 'text/plain', ...headers }, () => text);

const respond = (
  request: Request,
  status: number,
  headers: Record<string, string>,
  body: () => ConstructorParameters<typeof Response>[0],
) =>
  new Response(request.method === 'HEAD' ? null : body(), {
    status,
    headers: { ...SHARED_HEADERS, ...headers },
  });
