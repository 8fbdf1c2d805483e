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
  /** Of what comes out, in pixels. */
  size: Size;
  values: ImageEffectsUniforms;
  /** To be given up when drawing it takes longer. */
  maxMs?: number;
  /** Asks for a PNG that is made of it. */
  composition?: Composition;
}

/** A picture alone is only read, for what is to come. */
export type EffectsWish = { request: EffectsRequest } | { picture: EffectsPicture };
/** "closed": nothing that was asked for is wanted any more, nor what is kept of the picture. */
export type EffectsMessage = ({ id: number } & EffectsWish) | { unwantedId: number } | 'closed';

/**
 * Without a result it was given up. "lost": the graphics crashed, and whatever the window shows of them
 * is gone.
 */
export type EffectsAnswer =
  { id: number; result?: ImageBitmap | string } | { id: number; error: string } | 'lost';

let decoded: { id: number; image: ImageBitmap } | undefined;
/** The newest last. */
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

/** Scaled before anything else, so that a fine file and what is seen of it are worked on alike. */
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
  // In the machine's own memory it outlives a crash of the graphics.
  const context = canvas.getContext('2d', { willReadFrequently: true });
  if (!context) throw new Error('Canvas is unavailable.');
  context.imageSmoothingQuality = 'high';
  context.drawImage(
    image,
    ...([part.x * image.width, part.y * image.height] as const),
    ...([part.width * image.width, part.height * image.height] as const),
    ...([0, 0, width, height] as const),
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
    // It hears of a crash. Where there are no graphics at all, none can crash.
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
/** Lets messages in; a timer would wait for longer each time. */
const nextTask = () =>
  new Promise((resolve) => {
    port1.onmessage = resolve;
    port2.postMessage(undefined);
  });

let last: Promise<unknown> = Promise.resolve();
let unwantedId: number | undefined;
/** All up to this one are. */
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

/** A photograph of many megapixels takes as many hundred megabytes. */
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
