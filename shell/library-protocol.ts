import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { extname, relative, resolve } from 'node:path';
import { Readable } from 'node:stream';
import type { Protocol } from 'electron';
import {
  getPreviewOrOriginal,
  resolveCanvasImagePreviewSource,
} from '../server/services/canvas-image-preview.ts';
import { isInside } from '../server/utils/file-inside.ts';
import { findLibraryMedia } from '../server/utils/library-media.ts';
import {
  CANVAS_IMAGE_PREVIEW_PARAM,
  parseCanvasImagePreviewWidth,
} from '../shared/canvas-image-preview.ts';
import { getAssetMimeTypeForExtension } from '../shared/media-types.ts';
import { type ByteRange, parseByteRange } from './byte-range.ts';

const CHUNK_BYTES = 256 * 1024;

const SHARED_HEADERS = {
  // The page draws pictures of the library onto canvases and reads them back.
  'Access-Control-Allow-Origin': '*',
  // Opened by itself, an SVG image would run its scripts.
  'Content-Security-Policy': 'sandbox',
};

/** Answers the page's `app://library/…` addresses with the media of the library. */
export function registerAppProtocol(protocol: Pick<Protocol, 'handle'>, libraryDir: string) {
  protocol.handle('app', (request) =>
    answer(libraryDir, request).catch(() => refuse(request, 400, 'Bad Request')),
  );
}

async function answer(libraryDir: string, request: Request) {
  const { host, pathname, searchParams } = new URL(request.url);
  if (host !== 'library') return refuse(request, 404, 'Not Found');
  const path = resolve(libraryDir, decodeURIComponent(pathname.replace(/^\/+/, '')));
  if (!isInside(libraryDir, path)) return refuse(request, 403, 'Forbidden');
  const file = await findLibraryMedia(libraryDir, relative(libraryDir, path));
  if (!file) return refuse(request, 404, 'Not Found');

  const preview = searchParams.get(CANVAS_IMAGE_PREVIEW_PARAM);
  if (preview === null) return answerFile(request, file, 'no-cache');
  const width = parseCanvasImagePreviewWidth(preview);
  if (!width) return refuse(request, 400, 'Bad Request');
  const sourcePath = await resolveCanvasImagePreviewSource(libraryDir, pathname);
  if (!sourcePath) return refuse(request, 404, 'Not Found');
  const shown = await getPreviewOrOriginal({ libraryDir, sourcePath, width });
  return answerFile(request, shown, 'private, max-age=300');
}

async function answerFile(request: Request, path: string, cacheControl: string) {
  const { size } = await stat(path);
  const headers = {
    'Accept-Ranges': 'bytes',
    'Content-Type': getMimeType(path),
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

function getMimeType(path: string) {
  const extension = extname(path).toLowerCase();
  if (extension === '.jpeg') return 'image/jpeg';
  return getAssetMimeTypeForExtension(extension) ?? 'application/octet-stream';
}
