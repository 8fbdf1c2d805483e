/*
 * Answers OpenRouter's requests for pictures and videos. Both kinds pass through readOrder, which
 * checks the fields, decodes the attached pictures and builds the caption. Pictures are drawn and
 * returned in the same answer, whereas a video only yields an id, under which the map keeps a
 * function that reads its state for later polling.
 */
import { randomUUID } from 'node:crypto';
import { drawPicture } from '../gateway/pictures.ts';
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

/**
 * Accepts "auto", "16:9" and ratios with decimals such as "2.35:1".
 */
const isRatio = (value: unknown) => value === 'auto' || /^[\d.]+:[\d.]+$/.test(String(value));
/**
 * isModel is defined further down, but function declarations are hoisted, so it can be called
 * while this table is built.
 */
const IMAGE_FIELDS = {
  model: isModel('openai/', 'google/', 'x-ai/', 'meta/'),
  prompt: isFilled,
  n: isWholeBetween(1, 10),
  aspect_ratio: isRatio,
  resolution: ['512', '1K', '2K', '4K'],
  quality: ['low', 'medium', 'high'],
  input_references: isObject,
};
const VIDEO_FIELDS = {
  model: isModel('alibaba/', 'google/', 'bytedance/', 'kwaivgi/', 'minimax/'),
  prompt: isText,
  duration: isWholeBetween(2, 30),
  aspect_ratio: isRatio,
  resolution: ['480p', '720p', '768p', '1080p', '2K', '4K'],
  generate_audio: isFlag,
  frame_images: isObject,
  input_references: isObject,
};

/**
 * Compares only the start of the name, so any model of a listed maker passes, whatever follows the
 * slash.
 */
function isModel(...makers: string[]) {
  return (value: unknown) => makers.some((maker) => String(value).startsWith(maker));
}

const sayWhy = (field: string, isKnown: boolean) =>
  isKnown ? `Invalid value for ${field}` : `Unrecognized key: ${field}`;

/**
 * OpenRouter's picture requests, which answer at once, and its video tasks. Any key is accepted.
 */
export function standInForOpenRouter(studio: MediaStudio): ProviderStandIn {
  const videos = new Map<string, ReadOrderState>();

  function admit(call: Call) {
    if (!call.bearer) throw new Refusal(401, 'No auth credentials found');
  }

  async function readOrder(call: Call, rules: Parameters<typeof refuseUnknownFields>[1]) {
    admit(call);
    const fields = await call.json();
    refuseUnknownFields(fields, rules, sayWhy);
    // Missing lists become empty ones, and order keeps just the plain fields without the media.
    const { frame_images: frames = [], input_references: references = [], ...order } = fields;
    // Frames come before references in the sources. One unreadable entry makes readMedia refuse
    // the whole order.
    const sources = [...(frames as Fields[]), ...(references as Fields[])].map(readMedia);
    const roles = (frames as Fields[]).map(({ frame_type: role }) => role);
    // Notes the roles of the frames and the number of references, which keeps the picture data
    // itself out of the notes.
    call.notes.fields = { ...order, frames: roles, references: (references as Fields[]).length };
    return { order, sources, caption: { model: `${order.model}`, prompt: `${order.prompt}` } };
  }

  async function paint(call: Call) {
    const { order, sources, caption } = await readOrder(call, IMAGE_FIELDS);
    const size = pictureSize(order.aspect_ratio, order.resolution);
    // Starts one drawing per requested picture, or a single one without n. They are awaited
    // together, and the reported cost is the same for any number.
    const drawn = Array.from({ length: Number(order.n ?? 1) }, () =>
      drawPicture(size, caption, sources),
    );
    const pictures = await Promise.all(drawn);
    const data = pictures.map((bytes) => ({
      b64_json: bytes.toString('base64'),
      media_type: 'image/png',
    }));
    return { data, usage: { cost: 0.04 } };
  }

  async function film(call: Call) {
    const { order, sources, caption } = await readOrder(call, VIDEO_FIELDS);
    const id = randomUUID();
    const size = clipSize(order.aspect_ratio, order.resolution);
    // Stores what film returns, a function for the state, before the id is given out. Without a
    // duration the clip gets 5 seconds.
    videos.set(id, studio.film(caption, size, Number(order.duration ?? 5), sources));
    return { id, status: 'pending', polling_url: addressOf(call, `/openrouter/v1/videos/${id}`) };
  }

  function readVideo(call: Call) {
    admit(call);
    const { id = '' } = call.params;
    const order = videos.get(id);
    if (!order) throw new Refusal(404, 'Video generation job not found');
    const { status, error, files } = order();
    // A failed video returns its error and a running one just its status. Addresses are built only
    // after both cases are ruled out.
    if (status === 'failed') return { id, status, error };
    if (status === 'in_progress') return { id, status };
    const urls = files.map((path) => addressOf(call, path));
    return { id, status, unsigned_urls: urls, usage: { cost: 0.4 } };
  }

  return {
    settings: { MORLAVEX_OPENROUTER_API_URL: '/openrouter/v1' },
    areas: [
      {
        routes: {
          'POST /openrouter/v1/images': paint,
          'POST /openrouter/v1/videos': film,
          'GET /openrouter/v1/videos/:id': readVideo,
          'GET /openrouter/v1/key': (call) => {
            admit(call);
            return { data: { label: 'sandbox', limit_remaining: null, usage: 3.5 } };
          },
          'GET /openrouter/v1/credits': () => {
            // Refuses every call with 403, even one without a bearer, since admit isn't called
            // here.
            throw new Refusal(403, 'Only management keys can perform this operation');
          },
        },
        wordRefusal: ({ status, message, fields }) => ({
          error: { code: status, message, ...fields },
        }),
      },
    ],
  };
}

function readMedia({ type, image_url: image }: Fields) {
  // The empty object covers an entry without image_url, which then ends in the refusal below
  // instead of a TypeError.
  const { url } = (image ?? {}) as Fields;
  const picture = pictureIn(url);
  if (type === 'image_url' && picture) return picture;
  throw new Refusal(400, 'Invalid image input');
}
