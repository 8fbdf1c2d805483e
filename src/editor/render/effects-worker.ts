import type { ImageEffectsUniforms } from '../../../shared/image-edit-effects.ts';
import type { Size } from '../model/geometry.ts';
import { type Composition, composePng } from './compose.ts';
import { type EffectsFrame, ImageEffectsRenderer, isNeutral } from './image-effects-renderer.ts';

export interface EffectsPicture {
  id: number;
  file: Blob;
}

export interface EffectsRequest extends EffectsFrame {
  picture: EffectsPicture;
  /** The size of the result in pixels. */
  size: Size;
  values: ImageEffectsUniforms;
  /** The worker gives up when drawing takes longer than this. */
  maxMs?: number;
  /** With a composition, the result is a PNG made of the picture. */
  composition?: Composition;
}

/** Work for the worker: rendering effects, or only decoding a picture in advance. */
export type EffectsTask = { request: EffectsRequest } | { picture: EffectsPicture };
/** `unwantedId` cancels one request; "closed" cancels all and frees the memory of the picture. */
export type EffectsMessage = ({ id: number } & EffectsTask) | { unwantedId: number } | 'closed';

/**
 * An answer without a result belongs to a cancelled request. "lost" means that the graphics process has
 * crashed, and the window has to draw everything again.
 */
export type EffectsAnswer =
  { id: number; result?: ImageBitmap | Blob } | { id: number; error: string } | 'lost';

let decoded: { id: number; image: ImageBitmap } | undefined;
/** Scaled parts of the picture. The newest one is last. */
const scaled = new Map<string, OffscreenCanvas>();
const MOST_SCALED = 3;
let renderer: ImageEffectsRenderer | undefined;

async function decode({ id, file }: EffectsPicture) {
  if (decoded?.id === id) return decoded.image;
  decoded?.image.close();
  decoded = undefined;
  const image = await createImageBitmap(file).catch(() => {
    throw new Error('Could not load the image for editing.');
  });
  decoded = { id, image };
  return image;
}

/** Scales the picture before the effects, so that the preview and the saved file look alike. */
async function scale({ picture, part, size }: EffectsRequest) {
  const key = JSON.stringify([picture.id, part, size]);
  const canvas = scaled.get(key) ?? drawPart(await decode(picture), part, size);
  scaled.delete(key);
  scaled.set(key, canvas);
  for (const old of scaled.keys()) if (scaled.size > MOST_SCALED) scaled.delete(old);
  return canvas;
}

function drawPart(image: ImageBitmap, part: EffectsFrame['part'], { width, height }: Size) {
  const canvas = new OffscreenCanvas(width, height);
  // With this option the pixels are in main memory, where they outlast a crash of the graphics process.
  const context = canvas.getContext('2d', { willReadFrequently: true });
  if (!context) throw new Error('Canvas is unavailable.');
  context.imageSmoothingQuality = 'high';
  context.drawImage(
    image,
    part.x * image.width,
    part.y * image.height,
    part.width * image.width,
    part.height * image.height,
    0,
    0,
    width,
    height,
  );
  return canvas;
}

function startRenderer() {
  renderer = new ImageEffectsRenderer(() => answer('lost'));
  return renderer;
}

async function draw(request: EffectsRequest, pause: () => Promise<void>) {
  const canvas = await scale(request);
  if (isNeutral(request.values)) {
    // The renderer is started only to notice a crash of the graphics process. Without a graphics
    // processor, there is none.
    try {
      if (!renderer || renderer.isLost) startRenderer();
    } catch {}
    return createImageBitmap(canvas);
  }
  return adjust(canvas, request, pause);
}

async function adjust(
  canvas: OffscreenCanvas,
  request: EffectsRequest,
  pause: () => Promise<void>,
  isRepeated = false,
): Promise<ImageBitmap> {
  const used = renderer && !renderer.isLost ? renderer : startRenderer();
  try {
    used.setImage(canvas);
    return await used.render(request.values, request, pause);
  } catch (error) {
    if (!used.isLost || isRepeated) throw error;
    return adjust(canvas, request, pause, true);
  }
}

const answer = (answer: EffectsAnswer, transfer: Transferable[] = []) =>
  self.postMessage(answer, { transfer });

const { port1, port2 } = new MessageChannel();
/** Lets the worker receive messages between two steps. A timer would wait longer. */
const nextTask = () =>
  new Promise((resolve) => {
    port1.onmessage = resolve;
    port2.postMessage(undefined);
  });

let last: Promise<unknown> = Promise.resolve();
let unwantedId: number | undefined;
/** All requests up to this id are cancelled. */
let lastUnwantedId = 0;
let lastId = 0;
const GIVEN_UP = new Error('This picture is no longer wanted.');
const isUnwanted = (id: number) => id === unwantedId || id <= lastUnwantedId;

async function fulfil(id: number, request: EffectsRequest) {
  const { maxMs = Number.POSITIVE_INFINITY, composition } = request;
  let start: number | undefined;
  const image = await draw(request, async () => {
    start ??= performance.now();
    await nextTask();
    if (isUnwanted(id) || performance.now() - start > maxMs) throw GIVEN_UP;
  });
  if (!composition) return answer({ id, result: image }, [image]);
  answer({ id, result: await composePng(image, composition) });
}

/** Frees the memory of the picture, which may be hundreds of megabytes. */
function forgetPicture() {
  decoded?.image.close();
  decoded = undefined;
  scaled.clear();
  renderer?.dropImage();
}

self.onmessage = ({ data }: MessageEvent<EffectsMessage>) => {
  if (data === 'closed') {
    lastUnwantedId = lastId;
    last = last.then(forgetPicture);
    return;
  }
  if ('unwantedId' in data) {
    unwantedId = data.unwantedId;
    return;
  }
  const { id } = data;
  lastId = id;
  last = last.then(async () => {
    try {
      if (isUnwanted(id)) answer({ id });
      else if ('request' in data) await fulfil(id, data.request);
      else {
        await decode(data.picture);
        answer({ id });
      }
    } catch (error) {
      if (error === GIVEN_UP) answer({ id });
      else answer({ id, error: error instanceof Error ? error.message : '' });
    }
  });
};
