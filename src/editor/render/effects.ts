import { normalizeEditImageUrl } from '../model/edit-image.ts';
import type { Composition } from './compose.ts';
import type {
  EffectsAnswer,
  EffectsMessage,
  EffectsPicture,
  EffectsRequest,
} from './effects-worker.ts';
import EffectsWorker from './effects-worker.ts?worker&inline';

/**
 * Light and colours are worked on beside the window, which stays free however large a picture is.
 * What is previewed, what is offered and what is saved all come from here.
 */

interface Waiting {
  resolve(result: ImageBitmap | string): void;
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
  const picture = readFile(url).then((file) => ({ id: ++lastId, file }));
  latest = { url, picture };
  picture.catch(() => {
    if (latest?.picture === picture) latest = undefined;
  });
  return picture;
}

async function readFile(url: string) {
  const response = await fetch(url).catch(() => undefined);
  if (!response?.ok) throw new Error('Could not load the image for editing.');
  return response.blob();
}

export const renderEffects = (request: Omit<EffectsRequest, 'composition'>, signal?: AbortSignal) =>
  ask<ImageBitmap>(request, signal);

/** As the address of a PNG. */
export const renderPng = (request: EffectsRequest & { composition: Composition }) =>
  ask<string>(request);

function ask<Result extends ImageBitmap | string>(request: EffectsRequest, signal?: AbortSignal) {
  worker ??= startWorker();
  const id = ++lastId;
  const tell = (message: EffectsMessage) => worker?.postMessage(message);
  tell({ id, request });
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
    if ('result' in data) asked?.resolve(data.result);
    else asked?.reject(new Error(data.error));
  };
  started.onerror = closeEffects;
  return started;
}

/** Gives back all that the picture took. The next request begins anew. */
export function closeEffects() {
  worker?.terminate();
  worker = undefined;
  latest = undefined;
  for (const { reject } of waiting.values()) reject(new Error('GPU image preview failed.'));
  waiting.clear();
}
