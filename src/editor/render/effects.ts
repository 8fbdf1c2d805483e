import { loadEditImage, normalizeEditImageUrl } from '../model/edit-image.ts';
import type { Composition } from './compose.ts';
import type {
  EffectsAnswer,
  EffectsMessage,
  EffectsPicture,
  EffectsRequest,
  EffectsTask,
} from './effects-worker.ts';
import EffectsWorker from './effects-worker.ts?worker&inline';

/**
 * Renders light, colours and looks in a worker, so that the window stays responsive. The preview, the
 * thumbnails and the saved file all use it.
 */

interface Waiting {
  resolve(result?: ImageBitmap | Blob): void;
  reject(error: Error): void;
}

let worker: Worker | undefined;
const waiting = new Map<number, Waiting>();
/** Called after a crash of the graphics process, which empties the canvases. */
export const lossListeners = new Set<() => void>();
let latest: { url: string; picture: Promise<EffectsPicture> } | undefined;
let lastId = 0;

/** Loads the picture's file for the worker, which can't read the library itself. */
export function openPicture(imageUrl: string) {
  const url = normalizeEditImageUrl(imageUrl);
  if (latest?.url === url) return latest.picture;
  const picture = readPicture(url);
  latest = { url, picture };
  picture.catch(() => {
    if (latest?.picture === picture) latest = undefined;
  });
  return picture;
}

/**
 * Loads a picture. The worker can't decode SVG and incomplete files, so those are redrawn in the window.
 */
async function readPicture(url: string): Promise<EffectsPicture> {
  const picture = { id: ++lastId, file: await readFile(url) };
  try {
    await ask({ picture });
    return picture;
  } catch {
    return { id: ++lastId, file: await redraw(url) };
  }
}

async function redraw(url: string) {
  const image = await loadEditImage(url);
  // Without decoding first, an incomplete photograph would be drawn as nothing.
  await image.decode();
  const canvas = new OffscreenCanvas(image.naturalWidth, image.naturalHeight);
  canvas.getContext('2d')?.drawImage(image, 0, 0);
  return canvas.convertToBlob();
}

async function readFile(url: string) {
  const response = await fetch(url).catch(() => undefined);
  if (!response?.ok) throw new Error('Could not load the image for editing.');
  return response.blob();
}

/** Renders the effects; undefined when the request was cancelled. */
export const renderEffects = (request: Omit<EffectsRequest, 'composition'>, signal?: AbortSignal) =>
  ask<ImageBitmap | undefined>({ request }, signal);

/** Renders the effects and composes a PNG. */
export const renderPng = (request: EffectsRequest & { composition: Composition }) =>
  ask<Blob>({ request });

function ask<Result extends ImageBitmap | Blob | undefined>(
  wish: EffectsTask,
  signal?: AbortSignal,
) {
  worker ??= startWorker();
  const id = ++lastId;
  const tell = (message: EffectsMessage) => worker?.postMessage(message);
  tell({ id, ...wish });
  signal?.addEventListener('abort', () => tell({ unwantedId: id }));
  return new Promise<Result>((resolve, reject) => {
    waiting.set(id, { resolve: resolve as Waiting['resolve'], reject });
  });
}

function startWorker() {
  const started = new EffectsWorker();
  started.onmessage = ({ data }: MessageEvent<EffectsAnswer>) => {
    if (data === 'lost') {
      for (const listener of lossListeners) listener();
      return;
    }
    const asked = waiting.get(data.id);
    waiting.delete(data.id);
    if ('error' in data) asked?.reject(new Error(data.error));
    else asked?.resolve(data.result);
  };
  started.onerror = () => {
    started.terminate();
    worker = undefined;
    forgetAll();
  };
  return started;
}

/**
 * Frees the memory of the picture. The worker itself stays for the next picture, since ending it can
 * block the window where the graphics are slow.
 */
export function closeEffects() {
  worker?.postMessage('closed' satisfies EffectsMessage);
  forgetAll();
}

function forgetAll() {
  latest = undefined;
  for (const { reject } of waiting.values()) reject(new Error('GPU image preview failed.'));
  waiting.clear();
}
