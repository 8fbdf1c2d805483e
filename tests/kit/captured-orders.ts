import { createHash } from 'node:crypto';
import sharp from 'sharp';
import { vi } from 'vitest';
import { imageGeneration } from '../../server/services/generation/image-generation.ts';
import {
  type GenerationKind,
  type SentRequest,
  startRun,
} from '../../server/services/generation/node-run.ts';
import { GENERATION_PROVIDERS } from '../../server/services/generation/provider-table.ts';
import { videoGeneration } from '../../server/services/generation/video-generation.ts';
import { prepareVideoInput } from '../../server/services/providers/prepare-video-input.ts';
import type { BackendSettings } from '../../server/services/providers/provider.ts';
import type {
  ImageAdapterRequest,
  VideoAdapterRequest,
} from '../../server/services/providers/provider-adapter.ts';
import { fetchFromService } from '../../server/utils/public-fetch.ts';
import { messageOf } from '../../shared/failure.ts';
import { createMorlavexManagedMediaClient } from '../../shared/managed-media/morlavex-managed-media.ts';
import type { ClipMeasures } from '../../shared/models/source-settings.ts';
import { isMorlavexManagedMediaModel } from '../../shared/morlavex-managed-models.ts';
import { SERVICE_ACCOUNT } from './service-account.ts';
import { GATEWAY, refusalOf } from './strict-stand-ins.ts';

/** Enables the models that are only offered with this setting. */
vi.hoisted(() => vi.stubEnv('MORLAVEX_PIKA_API_URL', 'https://pika.test'));

async function makeMedia(background: string) {
  const create = { width: 64, height: 48, channels: 3 as const, background };
  const picture = await sharp({ create }).png().toBuffer();
  return {
    Image: `data:image/png;base64,${picture.toString('base64')}`,
    Video: `data:video/mp4;base64,${btoa(`\0\0\0 ftypisom${background}`)}`,
    Audio: `data:audio/wav;base64,${btoa(`RIFF${background}`)}`,
  };
}

/** Small media for the nodes of a test, which every service accepts. */
export const MEDIA = await makeMedia('red');
export const OTHER_MEDIA = await makeMedia('lime');

/** Skips the real reading of media, which starts a program each time. */
vi.mock('../../server/services/library/media-for-services.ts', async (importOriginal) => ({
  ...(await importOriginal<object>()),
  readForProvider: async (bytes: Uint8Array, kind = 'image') => ({
    bytes: Buffer.from(bytes),
    mediaType: { image: 'image/png', video: 'video/mp4', audio: 'audio/wav' }[kind],
  }),
}));

/** Skips the shortening and the resizing of videos, which start a program too. */
vi.mock('../../server/services/providers/reference-video.ts', () => ({
  shortenReferenceVideo: async (dataUrl: string) => dataUrl,
}));
vi.mock('../../server/services/providers/fit-reference-clip.ts', () => ({
  fitReferenceClip: async (_modelId: string, dataUrl: string) => dataUrl,
}));

const NO_FFMPEG = '/not/installed/ffmpeg';

/** Lets the next orders come from a computer with FFmpeg, or from one without. */
export const installFFmpeg = (isInstalled: boolean) =>
  vi.stubEnv('FFMPEG_PATH', isInstalled ? undefined : NO_FFMPEG);

/** Creates a fake video that contains its size and length as text. */
export const makeFilm = ({ width, height, seconds }: ClipMeasures) =>
  `data:video/mp4;base64,${btoa(`\0\0\0 ftypisom${width}x${height}x${seconds}`)}`;
vi.mock('../../server/services/library/measure-clip.ts', () => ({
  async measureClip(dataUrl: string): Promise<ClipMeasures | undefined> {
    if (process.env.FFMPEG_PATH === NO_FFMPEG) return undefined;
    const [, ...measures] = /(\d+)x(\d+)x([\d.]+)$/.exec(atob(dataUrl.split(',')[1]!)) ?? [];
    const [width = 64, height = 48, seconds = 0.4] = measures.map(Number);
    return { width, height, seconds };
  },
}));

/** Remembers changed pictures, because thousands of orders need the same few. */
vi.mock('../../server/services/providers/input-image-sizing.ts', async (importOriginal) => {
  const sizing =
    await importOriginal<typeof import('../../server/services/providers/input-image-sizing.ts')>();
  return {
    ...sizing,
    normalizeImageForVeo: remembering(sizing.normalizeImageForVeo),
    normalizeImageDataUrlForVeo: remembering(sizing.normalizeImageDataUrlForVeo),
  };
});

vi.mock('../../server/utils/opaque-picture.ts', async (importOriginal) => {
  const { makeOpaque, makeOpaqueDataUrl } =
    await importOriginal<typeof import('../../server/utils/opaque-picture.ts')>();
  return {
    makeOpaque: remembering(makeOpaque),
    makeOpaqueDataUrl: remembering(makeOpaqueDataUrl),
  };
});

function remembering<Given extends unknown[], Made>(make: (...given: Given) => Made) {
  const made = new Map<string, Made>();
  return (...given: Given) => {
    const key = JSON.stringify(given);
    if (!made.has(key)) made.set(key, make(...given));
    return made.get(key)!;
  };
}

/** Set for an order that is cancelled as soon as the first of its media is on the way. */
let cancelling: AbortController | undefined;

let orders: string[] = [];
let refusals: string[] = [];
/** The orders that a stand-in has already checked. */
const known = new Set<string>();
/** The digests of uploaded files, by address. */
const uploads = new Map<string, string>();
const UPLOAD = /https:\/\/service\.test\/upload\/\d+/g;
/** The random id in orders of some services, which is removed to make them comparable. */
const NAME_OF_ORDER = /\\"taskUUID\\":\\"[^"]+",/;

/** Replaces `fetch`: accepts uploads, records orders and refuses them. */
async function refuseOrders(address: string | URL, given: RequestInit = {}) {
  if (given.body) cancelling?.abort();
  given.signal?.throwIfAborted();
  const request = { ...given, ...(await readWhole(given)) };
  const { body, headers } = request;
  if (/upload/.test(String(address))) {
    const isPlace = uploads.has(String(address));
    const place = isPlace ? String(address) : `https://service.test/upload/${uploads.size}`;
    // Reserves the address, because other uploads run at the same time.
    uploads.set(place, '');
    uploads.set(place, await digestOf(body));
    return Response.json(
      {
        file_url: place,
        upload_url: place,
        url: place,
        headers: {},
        file: { uri: place, state: 'ACTIVE' },
        code: 200,
        data: { downloadUrl: place },
      },
      { headers: { 'x-goog-upload-url': place } },
    );
  }
  if (String(address).endsWith('/token')) return Response.json({ access_token: 'ya29.sandbox-1' });
  const isForm = body instanceof FormData || body instanceof ArrayBuffer;
  const form = isForm && (await new Response(body, { headers }).formData());
  const fields = form ? await Promise.all([...form].map(readField)) : body;
  const order = JSON.stringify([address, fields]).replace(NAME_OF_ORDER, '');
  orders.push(order);
  if (!known.has(order)) {
    known.add(order);
    const refusal = await refusalOf(String(address), request);
    if (refusal) refusals.push(`${refusal} for ${order.slice(0, 2000)}`);
  }
  return Response.json({ error: { message: 'No credit' } }, { status: 402 });
}

/** The text or the form of an order, which may be sent in pieces. */
async function readWhole({ body, headers }: RequestInit) {
  if (!(body instanceof Uint8Array || body instanceof ReadableStream)) return { body };
  const own = new Headers(headers);
  const type = own.get('content-type') ?? '';
  const whole = new Response(body, { headers: { 'content-type': type } });
  if (!type.startsWith('multipart/')) return { body: await whole.text() };
  // The form gets another boundary when it is sent on.
  own.delete('content-type');
  return { body: await whole.formData(), headers: own };
}

async function digestOf(body: RequestInit['body']) {
  const text = await new Response(body).text();
  // Leaves out the file name, which differs each time.
  const [, data = text] = /"base64Data":"([^"]+)"/.exec(text) ?? [];
  return createHash('sha256').update(data).digest('hex');
}

const readField = async ([name, value]: [string, string | Blob]) =>
  value instanceof Blob ? [name, await digestOf(value)] : [name, value];

vi.stubGlobal('fetch', refuseOrders);
vi.mock('undici', async (importOriginal) => ({
  ...(await importOriginal<object>()),
  fetch: (...request: Parameters<typeof refuseOrders>) => refuseOrders(...request),
  FormData,
  Response,
}));

const getCredential = () => ({ baseUrl: GATEWAY, apiKey: 'key', userId: 'me' });
const managed = createMorlavexManagedMediaClient({
  askGateway: async (url, request) =>
    (await fetchFromService(url, url, request as object)) as unknown as Response,
  getCredential,
  repairCredential: async () => getCredential(),
  prepareVideoInput,
  saveAsset: async () => ({ url: '' }),
});

/** Whether this version can send orders to the provider. */
export const isServed = (provider: string) =>
  provider === 'morlavex' || GENERATION_PROVIDERS.some(({ id }) => id === provider);

/** The order that a service gets for a request of the window. Throws if the service would refuse it. */
export async function captureOrder(body: Record<string, unknown>) {
  return (await captureAnswer(body)).order;
}

/** The same, with the error that the window gets. Without an order, it tells why there is none. */
export async function captureAnswer(body: Record<string, unknown>) {
  orders = [];
  refusals = [];
  uploads.clear();
  const error = await ask(body).then(() => undefined, messageOf);
  if (refusals.length > 0) throw new Error(refusals.join());
  const order = orders.join().replace(UPLOAD, (address) => uploads.get(address) ?? address);
  return { order, error };
}

/** The same, for somebody who cancels while the media are sent. */
export async function captureCancelled(body: Record<string, unknown>) {
  cancelling = new AbortController();
  try {
    return await captureAnswer(body);
  } finally {
    cancelling = undefined;
  }
}

async function ask(body: Record<string, unknown>) {
  const isImage = 'imageModel' in body;
  if (isMorlavexManagedMediaModel(body.imageModel ?? body.videoModel)) {
    const watch = { cancelSignal: cancelling?.signal };
    return isImage ? managed.generateImage(body, watch) : managed.generateVideo(body, watch);
  }
  return isImage ? order(imageGeneration, body) : order(videoGeneration, body);
}

async function order<
  Sent extends SentRequest,
  Request extends ImageAdapterRequest | VideoAdapterRequest,
>(kind: GenerationKind<Sent, Request>, body: Record<string, unknown>) {
  const run = await startRun(kind, body, {} as BackendSettings);
  const { modelId } = run;
  const branch = GENERATION_PROVIDERS.flatMap(kind.branchesOf).find((one) => one?.serves(modelId));
  const apiKey = modelId.startsWith('vertex-') ? SERVICE_ACCOUNT : 'key';
  const watch = { onStatus() {}, cancelSignal: cancelling?.signal };
  const basics = { modelId, prompt: run.sent.prompt, apiKey, ...watch };
  await branch?.generate({ ...basics, ...(await kind.prepare(run)) } as unknown as Request);
}
