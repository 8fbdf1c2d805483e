import { randomUUID } from 'node:crypto';
import { type Call, type Fields, Refusal } from '../http/loopback-server.ts';
import type { ProviderStandIn } from './server.ts';
import { isFilled, isFlag, isObject, isText, isWhole, refuseUnknown } from './strict.ts';
import { addressOf, clipSize, type Order, pictureSize, type Studio } from './studio.ts';

const RATIO = /^(?:auto|Auto|adaptive|[\d.]+[:x][\d.]+)$/;
const isRatio = (value: unknown) => RATIO.test(`${value}`);
const isAddress = (value: unknown) => /^https?:\/\//.test(`${value}`);
const areAddresses = (value: unknown) => Array.isArray(value) && value.every(isAddress);

/** What any operation takes; media are addresses, never data. */
const FIELDS: Parameters<typeof refuseUnknown>[1] = {
  ...{ prompt: isText, num_images: isWhole(1, 4), contents: isObject, keyframes: isObject },
  ...{ ratio: isRatio, aspect_ratio: isRatio, generate_audio: isFlag },
  resolution: (value) => /^(?:512|Auto|\d+[pPkK])$/.test(`${value}`),
  size: (value) => isRatio(value) || ['2K', '3K', '4K'].includes(`${value}`),
  duration: (value) => value === 'auto' || isWhole(1, 30)(value),
  ...{ quality: isFilled, background: ['transparent'], output_format: ['png'] },
  audio: [true, false, 'on', 'off', 'original'],
  character_orientation: ['image', 'video'],
  ...{ image_url: isAddress, end_image_url: isAddress, image_urls: areAddresses },
  ...{ first_frame_image: isAddress, last_frame_image: isAddress },
  ...{ first_frame_url: isAddress, last_frame_url: isAddress },
  ...{ video_url: isAddress, start_video_url: isAddress, video_urls: areAddresses },
  ...{ audio_urls: areAddresses, reference_image_urls: areAddresses },
  ...{ reference_video_urls: areAddresses, reference_audio_urls: areAddresses },
};

const sayWhy = (field: string, isKnown: boolean) =>
  isKnown ? `Invalid value for ${field}` : `Unknown field ${field}`;

/** Jobs for pictures and clips alike, for any key. */
export function standInForPika(studio: Studio): ProviderStandIn {
  const jobs = new Map<string, Order>();

  function admit(call: Call) {
    if (!call.header('x-api-key')) throw new Refusal(401, 'Missing API key');
  }

  async function order(call: Call) {
    admit(call);
    const input = await call.json();
    const operation = call.params.operation ?? '';
    Object.assign(call.notes, { operation, input, name: call.header('idempotency-key') });
    refuseUnknown(input, FIELDS, sayWhy);
    const caption = { model: operation, prompt: `${input.prompt ?? ''}` };
    const sources = studio.sourcesIn(input);
    const [ratio, resolution] = [input.aspect_ratio ?? input.ratio, input.resolution];
    const id = randomUUID();
    jobs.set(
      id,
      /-to-image$/.test(operation)
        ? studio.paint(caption, pictureSize(ratio, resolution), Number(input.num_images), sources)
        : studio.film(caption, clipSize(ratio, resolution), Number(input.duration) || 5, sources),
    );
    return { id, status: 'queued' };
  }

  function read(call: Call): Fields {
    admit(call);
    const { id = '' } = call.params;
    const job = jobs.get(id);
    if (!job) throw new Refusal(404, 'No such job');
    const { status, error, files } = job();
    if (status === 'in_progress') return { id, status: 'processing' };
    if (status === 'failed') return { id, status, error: { code: 'other', message: error } };
    const media = files.map((path) => ({ url: addressOf(call, path) }));
    const isClip = files[0]?.endsWith('.mp4');
    return { id, status, output: isClip ? { video: media[0] } : { images: media } };
  }

  async function makeRoom(call: Call) {
    admit(call);
    const { content_type: type, size_bytes: size } = await call.json();
    if (!isFilled(type) || !size) throw new Refusal(400, 'Tell what will be uploaded');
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
          'POST /pika/v1/media/*operation': order,
        },
        wordRefusal: ({ message, fields }) => ({ error: { code: 'other', message, ...fields } }),
      },
    ],
  };
}
