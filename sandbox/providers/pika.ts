/*
 * Answers Pika's media API: one route takes orders for every operation, another reports on a job,
 * and a third hands out an address for an upload. The operation is the rest of the request's path
 * and selects which fields are allowed, while the check for each field is shared by all
 * operations. A valid order is started in the studio, and its state function is stored with the
 * key that sent it. Reading a job calls that function and translates the state, so the key must be
 * the same for both requests.
 */
import { randomUUID } from 'node:crypto';
import { type Call, type Fields, Refusal } from '../http/call.ts';
import type { ProviderStandIn } from './provider-stand-in.ts';
import {
  isAddress,
  isFilled,
  isFlag,
  isObject,
  isText,
  isWholeBetween,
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
 * Allows a colon or an x between the numbers, so "16:9" and "1024x1024" both pass.
 */
const RATIO = /^(?:auto|Auto|adaptive|[\d.]+[:x][\d.]+)$/;
const isRatio = (value: unknown) => RATIO.test(`${value}`);
/**
 * Sets no limit on the length, so an empty list passes too.
 */
const areAddresses = (value: unknown) => Array.isArray(value) && value.every(isAddress);

/** The rules for all fields. Media must be given as addresses, not as data. */
const FIELDS: Parameters<typeof refuseUnknownFields>[1] = {
  prompt: isText,
  num_images: isWholeBetween(1, 4),
  contents: isObject,
  keyframes: isObject,
  ratio: isRatio,
  aspect_ratio: isRatio,
  generate_audio: isFlag,
  // Takes 512, "Auto", or digits followed by p or k in either case, such as "720p" or "4K".
  resolution: (value) => /^(?:512|Auto|\d+[pPkK])$/.test(`${value}`),
  // One check covers the operations that take a ratio or pixels here and those that take a step
  // such as "2K".
  size: (value) => isRatio(value) || ['2K', '3K', '4K'].includes(`${value}`),
  // The word "auto" passes besides 1 to 30. It is no number, so submit later turns it into 5
  // seconds.
  duration: (value) => value === 'auto' || isWholeBetween(1, 30)(value),
  quality: isFilled,
  background: ['transparent'],
  output_format: ['png'],
  audio: [true, false, 'on', 'off', 'original'],
  character_orientation: ['image', 'video'],
  image_url: isAddress,
  end_image_url: isAddress,
  image_urls: areAddresses,
  first_frame_image: isAddress,
  last_frame_image: isAddress,
  first_frame_url: isAddress,
  last_frame_url: isAddress,
  video_url: isAddress,
  start_video_url: isAddress,
  video_urls: areAddresses,
  audio_urls: areAddresses,
  reference_image_urls: areAddresses,
  reference_video_urls: areAddresses,
  reference_audio_urls: areAddresses,
};

/**
 * These lists are names parted by single spaces, because rulesOf splits at each space. Every name
 * must also be a key of FIELDS, or the field would have no rule.
 */
const DRAWN = 'prompt num_images aspect_ratio output_format resolution';
const VEO = 'prompt duration aspect_ratio generate_audio resolution';
const WAN = 'prompt resolution ratio duration audio';
/**
 * Leaves out the prompt, because omni-video takes contents instead. The other operations that use
 * this list add the prompt themselves.
 */
const KLING = 'duration resolution audio';
const MINIMAX = 'prompt duration resolution';

/** The fields that each operation accepts. Other paths are refused. */
const OPERATIONS: [path: RegExp, fields: string][] = [
  [/^bytedance\/seedream-5\.0-(?:lite|pro)\/text-to-image$/, 'prompt num_images size'],
  [/^bytedance\/seedream-5\.0-(?:lite|pro)\/image-to-image$/, 'prompt num_images size image_urls'],
  [/^google\/gemini-3(?:-pro|\.1-flash|\.1-flash-lite)-image\/text-to-image$/, DRAWN],
  [
    /^google\/gemini-3(?:-pro|\.1-flash|\.1-flash-lite)-image\/image-to-image$/,
    `${DRAWN} image_urls`,
  ],
  [/^openai\/gpt-image-2\/text-to-image$/, `${DRAWN} quality background size`],
  [/^openai\/gpt-image-2\/image-to-image$/, `${DRAWN} quality background size image_urls`],
  [
    /^x-ai\/grok-imagine-image-quality\/text-to-image$/,
    'prompt resolution aspect_ratio num_images',
  ],
  [
    /^x-ai\/grok-imagine-image-quality\/image-to-image$/,
    'prompt resolution aspect_ratio num_images image_urls',
  ],
  [/^meta\/muse-image-1\.0\/text-to-image$/, 'prompt num_images size output_format'],
  [/^meta\/muse-image-1\.0\/image-to-image$/, 'prompt num_images size output_format image_urls'],
  [/^alibaba\/happyhorse-1\.[01]\/text-to-video$/, 'prompt resolution ratio duration'],
  [/^alibaba\/happyhorse-1\.[01]\/image-to-video$/, 'prompt resolution ratio duration image_url'],
  [
    /^alibaba\/happyhorse-1\.[01]\/reference-to-video$/,
    'prompt resolution ratio duration reference_image_urls',
  ],
  [
    /^bytedance\/seedance-2\.(?:0|0-fast|0-mini|5)\/text-to-video$/,
    'prompt duration ratio generate_audio resolution',
  ],
  [
    /^bytedance\/seedance-2\.(?:0|0-fast|0-mini|5)\/image-to-video$/,
    'prompt duration ratio generate_audio resolution image_url end_image_url',
  ],
  [
    /^bytedance\/seedance-2\.(?:0|0-fast|0-mini|5)\/reference-to-video$/,
    'prompt duration ratio generate_audio resolution image_urls video_urls audio_urls',
  ],
  [/^google\/veo-3\.1(?:-fast)?\/text-to-video$/, `${VEO} reference_image_urls`],
  [/^google\/veo-3\.1(?:-fast)?\/video-extension$/, 'prompt video_url duration generate_audio'],
  [/^google\/veo-3\.1-lite\/image-to-video$/, `${VEO} image_url`],
  [/^alibaba\/wan3\.0-video(?:-prime)?\/text-to-video$/, WAN],
  [/^alibaba\/wan3\.0-video(?:-prime)?\/image-to-video$/, `${WAN} first_frame_url last_frame_url`],
  [
    /^alibaba\/wan3\.0-video(?:-prime)?\/omni-video$/,
    `${WAN} reference_image_urls reference_video_urls reference_audio_urls`,
  ],
  [/^black-forest-labs\/flux-3-video\/text-to-video$/, VEO],
  [/^black-forest-labs\/flux-3-video\/image-to-video$/, `${VEO} keyframes`],
  [/^black-forest-labs\/flux-3-video\/video-to-video$/, `${VEO} start_video_url`],
  [/^google\/gemini-omni-1\.1-flash\/text-to-video$/, 'prompt aspect_ratio resolution'],
  [
    /^google\/gemini-omni-1\.1-flash\/(?:image|reference)-to-video$/,
    'prompt aspect_ratio resolution image_urls',
  ],
  [/^google\/gemini-omni-1\.1-flash\/video-to-video$/, 'prompt video_url'],
  [/^kling\/kling-3\.0-turbo\/text-to-video$/, 'prompt duration resolution aspect_ratio'],
  [/^kling\/kling-3\.0-turbo\/image-to-video$/, 'prompt duration resolution image_url'],
  [/^kling\/kling-3\.0\/text-to-video$/, `${KLING} prompt aspect_ratio`],
  [/^kling\/kling-3\.0\/image-to-video$/, `${KLING} prompt image_url last_frame_url`],
  [
    /^kling\/kling-3\.0\/motion-control$/,
    'image_url video_url prompt character_orientation resolution audio',
  ],
  [/^kling\/kling-3\.0\/omni-video$/, `${KLING} contents aspect_ratio`],
  [/^minimax\/h3\/text-to-video$/, `${MINIMAX} ratio`],
  [/^minimax\/h3\/image-to-video$/, `${MINIMAX} first_frame_image last_frame_image`],
  [/^minimax\/h3\/reference-to-video$/, `${MINIMAX} ratio image_urls video_urls audio_urls`],
  [
    /^x-ai\/grok-imagine-video-1\.5\/image-to-video$/,
    'prompt duration image_url aspect_ratio resolution',
  ],
];

/**
 * Turns the list of an operation into rules: "prompt num_images size" gives an object with those
 * three keys and their checks from FIELDS. A field that exists there but isn't in the list is
 * therefore unknown to this operation.
 */
function rulesOf(operation: string) {
  const [, taken] = OPERATIONS.find(([path]) => path.test(operation)) ?? [];
  if (!taken) throw new Refusal(400, `Unknown operation ${operation}`);
  // The exclamation mark silences the compiler about names that FIELDS lacks, so a misspelt name
  // in OPERATIONS shows up only at run time.
  return Object.fromEntries(taken.split(' ').map((field) => [field, FIELDS[field]!]));
}

const sayWhy = (field: string, isKnown: boolean) =>
  isKnown ? `Invalid value for ${field}` : `Unknown field ${field}`;

/** Pika's jobs for pictures and clips. Any key is accepted. */
export function standInForPika(studio: MediaStudio): ProviderStandIn {
  // Each job keeps the key that ordered it, which read compares with the key of the caller.
  const jobs = new Map<string, { order: ReadOrderState; owner: string }>();

  function admit(call: Call) {
    if (!call.header('x-api-key')) throw new Refusal(401, 'Missing API key');
  }

  // Doesn't check the key itself, so callers run admit first and a call without a key gets 401
  // before its content type matters.
  const readJson = (call: Call) => {
    if (call.header('content-type') === 'application/json') return call.json();
    throw new Refusal(415, 'Content-Type must be application/json');
  };

  async function submit(call: Call) {
    admit(call);
    // The wildcard in the route spans slashes, so this holds a whole path such as
    // "google/veo-3.1/text-to-video".
    const operation = call.params.operation ?? '';
    const input = await readJson(call);
    // Written before the checks that follow, so the notes also show orders refused for their
    // fields or a missing Idempotency-Key.
    Object.assign(call.notes, { operation, input, name: call.header('idempotency-key') });
    if (!call.notes.name) throw new Refusal(400, 'Idempotency-Key is missing');
    // rulesOf runs first and refuses an unknown operation before any field is looked at.
    refuseUnknownFields(input, rulesOf(operation), sayWhy);
    const caption = { model: operation, prompt: `${input.prompt ?? ''}` };
    const sources = studio.sourcesIn(input);
    // Operations name the ratio in one of two ways. If both were present, aspect_ratio would win.
    const [ratio, resolution] = [input.aspect_ratio ?? input.ratio, input.resolution];
    const id = randomUUID();
    // The end of the path decides: "image-to-image" is painted and "image-to-video" is filmed. A
    // duration that is missing or "auto" becomes NaN, which the fallback turns into 5.
    const order = /-to-image$/.test(operation)
      ? studio.paint(caption, pictureSize(ratio, resolution), Number(input.num_images), sources)
      : studio.film(caption, clipSize(ratio, resolution), Number(input.duration) || 5, sources);
    jobs.set(id, { order, owner: call.header('x-api-key') });
    return { id, status: 'queued' };
  }

  function read(call: Call): Fields {
    admit(call);
    const { id = '' } = call.params;
    const job = jobs.get(id);
    // admit guarantees a key, so an unknown job, whose owner is undefined, never matches. It gets
    // the same 404 as a job of another key, which doesn't reveal that the id exists.
    if (job?.owner !== call.header('x-api-key')) throw new Refusal(404, 'No such job');
    const { status, error, files } = job.order();
    // The studio's in_progress is called processing in this API, while failed and completed jobs
    // keep their word.
    if (status === 'in_progress') return { id, status: 'processing' };
    if (status === 'failed') return { id, status, error: { code: 'other', message: error } };
    const media = files.map((path) => ({ url: addressOf(call, path) }));
    // The ending of the first file tells clips from pictures, as the job doesn't store its kind.
    // With no files the answer is an empty list of images.
    const isClip = files[0]?.endsWith('.mp4');
    // A clip is given as one object under video, so only the first file counts, whereas pictures
    // come as a list.
    return { id, status, output: isClip ? { video: media[0] } : { images: media } };
  }

  async function makeRoom(call: Call) {
    admit(call);
    const { content_type: type, size_bytes: size } = await readJson(call);
    // A size of 0 is refused like a missing one.
    if (!isFilled(type) || !size) throw new Refusal(400, 'Tell what will be uploaded');
    // The same new address serves for the upload and for naming the file in a later order. The
    // client is told to send the type it announced as the Content-Type.
    const url = addressOf(call, `/files/${randomUUID()}`);
    return { upload_url: url, url, headers: { 'Content-Type': type } };
  }

  return {
    settings: { MORLAVEX_PIKA_API_URL: '/pika' },
    areas: [
      {
        routes: {
          'POST /pika/v1/media/uploads': makeRoom,
          'GET /pika/v1/media/jobs/:id': read,
          'POST /pika/v1/media/*operation': submit,
        },
        // The code in the body is the same word for every refusal unless the refusal's own fields
        // replace it, so the message tells the cases apart.
        wordRefusal: ({ message, fields }) => ({ error: { code: 'other', message, ...fields } }),
      },
    ],
  };
}
