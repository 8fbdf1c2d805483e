import { randomUUID } from 'node:crypto';
import { drawPicture, toJpeg } from '../gateway/pictures.ts';
import { type Call, type Fields, Refusal } from '../http/call.ts';
import type { ProviderStandIn } from './provider-stand-in.ts';
import {
  isFilled,
  isFlag,
  isObject,
  isText,
  isWholeBetween,
  pictureIn,
  refuseUnknownFields,
} from './strict.ts';
import {
  addressOf,
  clipSize,
  type MediaStudio,
  pictureSize,
  type ReadOrderState,
} from './studio.ts';
import { openXaiAccounts } from './xai-accounts.ts';

const RATIOS = ['1:1', '16:9', '9:16', '4:3', '3:4', '3:2', '2:3'];
/**
 * A list holds the permitted values of a field, and a function tests its value. A field has to be
 * entered here before a request may carry it.
 */
const IMAGE_FIELDS = {
  model: ['grok-imagine-image-2.0'],
  prompt: isFilled,
  n: isWholeBetween(1, 10),
  aspect_ratio: ['auto', ...RATIOS, '2:1', '1:2', '19.5:9', '9:19.5', '20:9', '9:20'],
  resolution: ['1k', '2k'],
  quality: ['low', 'medium', 'high'],
  response_format: ['url', 'b64_json'],
  deferred: isFlag,
  image: isObject,
  images: isObject,
};
const VIDEO_FIELDS = {
  model: ['grok-imagine-video-1.5'],
  prompt: isText,
  duration: isWholeBetween(1, 15),
  aspect_ratio: RATIOS,
  resolution: ['480p', '720p', '1080p'],
  image: isObject,
  reference_images: isObject,
  video: isObject,
};
const sayWhy = (field: string, isKnown: boolean) =>
  isKnown ? `Invalid value for "${field}"` : `Unknown field "${field}"`;

/** xAI's picture and video requests, for any API key and for signed-in accounts. */
export function standInForXai(studio: MediaStudio): ProviderStandIn {
  const accounts = openXaiAccounts();
  // Holds functions, not results: calling one reads how far the video is at that moment.
  const videos = new Map<string, ReadOrderState>();
  const pictures = new Map<string, { files: Promise<string[]>; wasSeen: boolean }>();

  function admit(call: Call) {
    if (accounts.refuses(call.bearer)) throw new Refusal(401, 'Invalid or missing credentials');
  }

  async function paint(call: Call) {
    admit(call);
    const fields = await call.json();
    refuseUnknownFields(fields, IMAGE_FIELDS, sayWhy);
    // A single `image` becomes a list of one, but only if `images` is absent. Both are taken out
    // of `order`, so the notes below get the number of sources instead of their data.
    const { image, images = image ? [image] : [], deferred, ...order } = fields;
    const sources = (images as Fields[]).map(({ url }) => readMedia(url));
    call.notes.fields = { ...order, deferred, [image ? 'image' : 'images']: sources.length };
    const caption = { model: String(order.model), prompt: String(order.prompt) };
    const size = pictureSize(order.aspect_ratio, order.resolution);
    const draw = async () => toJpeg(await drawPicture(size, caption, sources));
    // Starts all drawings at once and keeps their order: without `n` it is one, with `n: 3` three.
    const drawn = Promise.all(Array.from({ length: Number(order.n ?? 1) }, draw));
    if (!deferred) {
      return { data: (await drawn).map((bytes) => ({ b64_json: bytes.toString('base64') })) };
    }
    const id = randomUUID();
    // Keeps the promise, so that the id goes out before the drawings are finished.
    const files = drawn.then((pictures) => pictures.map((one) => studio.keep(one, 'image/jpeg')));
    pictures.set(id, { files, wasSeen: false });
    return { request_id: id };
  }

  async function readPictures(call: Call) {
    admit(call);
    const order = pictures.get(call.params.id ?? '');
    if (!order) throw new Refusal(404, 'Unknown request id');
    // The first status request always reports a waiting task.
    if (!order.wasSeen) {
      order.wasSeen = true;
      return { status: 'pending' };
    }
    // From the second request on, this waits for the drawings, so the answer is "done" and not
    // "pending" again.
    const files = await order.files;
    return { status: 'done', data: files.map((path) => ({ url: addressOf(call, path) })) };
  }

  async function film(call: Call) {
    admit(call);
    const order = await call.json();
    refuseUnknownFields(order, VIDEO_FIELDS, sayWhy);
    const { image, reference_images: references = image ? [image] : [], ...fields } = order;
    const pictures = (references as Fields[]).map(({ url }) => readMedia(url));
    call.notes.fields = { ...fields, video: undefined, pictures: pictures.length };
    const { model, prompt, duration, aspect_ratio, resolution } = fields;
    const caption = { model: String(model), prompt: String(prompt) };
    const size = clipSize(aspect_ratio, resolution);
    const id = randomUUID();
    // A video lasts 6 seconds if the request names no duration.
    videos.set(id, studio.film(caption, size, Number(duration ?? 6), pictures));
    return { request_id: id };
  }

  function readVideo(call: Call) {
    admit(call);
    const order = videos.get(call.params.id ?? '');
    if (!order) throw new Refusal(404, 'Unknown request id');
    // While the film is in progress, the progress is a fixed 50. A failure passes its message on,
    // and any other status counts as done and gives the address of the first file.
    const { status, error, files } = order();
    if (status === 'in_progress') return { status: 'pending', progress: 50 };
    if (status === 'failed') return { status, error: { message: error } };
    return { status: 'done', video: { url: addressOf(call, files[0] ?? '') } };
  }

  return {
    settings: { MORLAVEX_XAI_API_URL: '/xai/v1', ...accounts.settings },
    areas: [
      ...accounts.areas,
      {
        routes: {
          'POST /xai/v1/images/generations': paint,
          'POST /xai/v1/images/edits': paint,
          'GET /xai/v1/images/:id': readPictures,
          'POST /xai/v1/videos/generations': film,
          'POST /xai/v1/videos/edits': film,
          'POST /xai/v1/videos/extensions': film,
          'GET /xai/v1/videos/:id': readVideo,
          'GET /xai/v1/models': (call) => {
            admit(call);
            return { object: 'list', data: [] };
          },
        },
        // Puts the message under `error`, with further fields beside it: an unknown id gives `{
        // error: 'Unknown request id' }`.
        wordRefusal: ({ message, fields }) => ({ error: message, ...fields }),
      },
    ],
  };
}

/**
 * Returns the picture within a data URL. Anything else ends the request with 400, before an order
 * is stored.
 */
function readMedia(url: unknown) {
  const picture = pictureIn(url);
  if (picture) return picture;
  throw new Refusal(400, 'The image is no data URL');
}
