import { loadEditImage, normalizeEditImageUrl } from '../model/edit-image.ts';
import type { Composition } from './compose.ts';
import type {
  EffectsAnswer,
  EffectsMessage,
  EffectsPicture,
  EffectsRequest,
  EffectsWish,
} from './effects-worker.ts';
import EffectsWorker from './effects-worker.ts?worker&inline';

/**
 * Light and colours are worked on beside the window, which stays free however large a picture is.
 * What is previewed, what is offered and what is saved all come from here.
 */

interface Waiting {
  resolve(result?: ImageBitmap | string): void;
  reject(error: Error): void;
}

let worker: Worker | undefined;
const waiting = new Map<number, Waiting>();
/** They hear when the graphics crashed, which empties what was drawn from here. */
export const lossListeners = new Set<() => void>();
let latest: { url: string; picture: Promise<EffectsPicture> } | undefined;
let lastId = 0;

/** The file behind an address; the worker can't reach the library by itself. */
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

/** Drawings and half a photograph can only be read where they can be shown: here in the window. */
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
  // Without it, half a photograph is drawn as nothing the first time.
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

/** Nothing when it was given up. */
export const renderEffects = (request: Omit<EffectsRequest, 'composition'>, signal?: AbortSignal) =>
  ask<ImageBitmap | undefined>({ request }, signal);

/** As the address of a PNG. */
export const renderPng = (request: EffectsRequest & { composition: Composition }) =>
  ask<string>({ request });

function ask<Result extends ImageBitmap | string | undefined>(
  wish: EffectsWish,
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
 * Gives back all that the picture took. The worker stays for the next one: where the graphics are slow,
 * the whole window would stand still until it has ended.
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
