import { randomUUID } from 'node:crypto';
import { drawPicture } from '../gateway/pictures.ts';
import { type Call, type Fields, Refusal } from '../http/loopback-server.ts';
import type { ProviderStandIn } from './server.ts';
import { addressOf, clipSize, type Order, pictureSize, type Studio } from './studio.ts';
import { openXaiAccounts } from './xai-accounts.ts';

/** Grok Imagine's pictures and videos, for any key and for accounts that sign in on the spot. */
export function standInForXai(studio: Studio): ProviderStandIn {
  const accounts = openXaiAccounts();
  const videos = new Map<string, Order>();

  function admit(call: Call) {
    if (accounts.refuses(call.bearer)) throw new Refusal(401, 'Invalid or missing credentials');
  }

  async function paint(call: Call) {
    admit(call);
    const { image, images = image ? [image] : [], ...fields } = await call.json();
    const sources = (images as Fields[]).map(({ url }) => readMedia(url));
    call.notes.fields = { ...fields, [image ? 'image' : 'images']: sources.length };
    const caption = { model: String(fields.model), prompt: String(fields.prompt) };
    const size = pictureSize(fields.aspect_ratio, fields.resolution);
    const draw = async () => toJpeg(await drawPicture(size, caption, sources));
    const pictures = await Promise.all(Array.from({ length: Number(fields.n ?? 1) }, draw));
    const asData = fields.response_format === 'b64_json';
    return {
      data: pictures.map((bytes) =>
        asData
          ? { b64_json: bytes.toString('base64') }
          : { url: addressOf(call, studio.keep(bytes, 'image/jpeg')) },
      ),
    };
  }

  async function film(call: Call) {
    admit(call);
    const {
      image,
      reference_images: references = image ? [image] : [],
      ...fields
    } = await call.json();
    const pictures = (references as Fields[]).map(({ url }) => readMedia(url));
    call.notes.fields = { ...fields, video: undefined, pictures: pictures.length };
    const { model, prompt, duration, aspect_ratio, resolution } = fields;
    const caption = { model: String(model), prompt: String(prompt) };
    const size = clipSize(aspect_ratio, resolution);
    const id = randomUUID();
    videos.set(id, studio.film(caption, size, Number(duration ?? 6), pictures));
    return { request_id: id };
  }

  function readVideo(call: Call) {
    admit(call);
    const order = videos.get(call.params.id ?? '');
    if (!order) throw new Refusal(404, 'Unknown request id');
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
          'POST /xai/v1/videos/generations': film,
          'POST /xai/v1/videos/edits': film,
          'POST /xai/v1/videos/extensions': film,
          'GET /xai/v1/videos/:id': readVideo,
          'GET /xai/v1/models': (call) => {
            admit(call);
            return { object: 'list', data: [] };
          },
        },
        wordRefusal: ({ message, fields }) => ({ error: message, ...fields }),
      },
    ],
  };
}

async function toJpeg(picture: Buffer) {
  const { default: sharp } = await import('sharp');
  return sharp(picture).jpeg().toBuffer();
}

function readMedia(url: unknown) {
  const [, data] = /^data:image\/[^,]+;base64,(.+)$/s.exec(String(url)) ?? [];
  if (data) return Buffer.from(data, 'base64');
  throw new Refusal(400, 'The image is no data URL');
}
