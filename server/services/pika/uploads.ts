/*
 * Replaces the media in a Pika input with addresses that Pika can fetch. `replaceIn` walks the
 * nested input and hands the text in media fields to `upload`, which shares one promise among
 * equal media. `toPublicAddress` keeps public web addresses and reads the rest into bytes, and
 * `store` asks Pika for a place and puts the bytes there. The uploads run side by side, and one
 * failure rejects the whole call.
 */
import { Failure } from '../../../shared/failure.ts';
import { asObject, textOf } from '../../../shared/fields.ts';
import { NEVER_REACHED } from '../../../shared/services/paid-request.ts';
import { readDataUrl } from '../../utils/data-url.ts';
import { refusePrivateIp } from '../../utils/public-address.ts';
import { fetchPublicly } from '../../utils/public-fetch.ts';
import { resolveImageToBase64 } from '../library/imageHelpers.ts';
import { uploadSignal } from '../providers/ask-service.ts';
import { askPika } from './api.ts';

/**
 * The names of fields that contain media. Only these are uploaded, since a prompt may look like an
 * address too.
 */
const MEDIA_FIELD = /(?:^|_)(?:urls?|image)$/;

/**
 * Uploads the media of an order and returns its input with their public addresses. Equal media are
 * uploaded once.
 */
export async function uploadPikaMedia<Input extends object>(
  input: Input,
  apiKey: string,
  cancelSignal?: AbortSignal,
) {
  const begun = new Map<string, Promise<string>>();

  function upload(media: string) {
    const address = begun.get(media) ?? toPublicAddress(media, apiKey, cancelSignal);
    // Stored before anything is awaited, so that a second field with the same medium finds the
    // promise while the first upload is still running.
    begun.set(media, address);
    return address;
  }
  async function replaceIn(value: unknown, name: string): Promise<unknown> {
    // The name decides, not the text: `image_urls` and `first_frame_image` match, `prompt`
    // doesn't.
    if (typeof value === 'string') return MEDIA_FIELD.test(name) ? upload(value) : value;
    // Items keep the name of their list, so the texts in `image_urls` are still recognized.
    if (Array.isArray(value)) return Promise.all(value.map((one) => replaceIn(one, name)));
    const fields = Object.entries(asObject(value) ?? {});
    // Numbers, booleans, null and empty objects have no entries and are returned unchanged.
    if (fields.length === 0) return value;
    const replaced = fields.map(async ([key, one]) => [key, await replaceIn(one, key)]);
    return Object.fromEntries(await Promise.all(replaced));
  }
  return (await replaceIn(input, '')) as Input;
}

async function toPublicAddress(media: string, apiKey: string, cancelSignal?: AbortSignal) {
  if (isPublic(media)) return media;
  const dataUrl = media.startsWith('data:') ? media : await resolveImageToBase64(media);
  const bytes = dataUrl && readDataUrl(dataUrl);
  if (!bytes) {
    throw new Failure(
      'Pika could not read a connected reference file. Re-attach it and try again.',
      { statusCode: 400 },
    );
  }
  // For `data:image/png;base64,...` this gives `image/png`; a data URL that names no type gets the
  // general binary one.
  const [, type = 'application/octet-stream'] = /^data:([^;,]+)/.exec(dataUrl) ?? [];
  // A `Failure` already says what went wrong and passes unchanged. Other errors, such as a broken
  // connection, are wrapped to tell the user that nothing was ordered.
  return store(bytes, type, apiKey, cancelSignal).catch((cause) => {
    throw cause instanceof Failure ? cause : notOrdered(cause);
  });
}

const notOrdered = (cause: unknown) =>
  new Failure('The connection to Pika broke, and nothing was ordered. Try again.', {
    ...NEVER_REACHED,
    cause,
  });

function isPublic(address: string) {
  // Gives null for text that isn't an address. The protocol test then fails on the empty text, so
  // the later lines never read a host from null.
  const url = URL.parse(address);
  return (
    /^https?:$/.test(url?.protocol ?? '') &&
    !/(?:^|\.)localhost$/.test(url!.hostname) &&
    !refusePrivateIp(url!.hostname)
  );
}

async function store(bytes: Buffer, type: string, apiKey: string, cancelSignal?: AbortSignal) {
  const place = await askPika('/uploads', {
    apiKey,
    label: 'Pika upload request',
    signal: uploadSignal(0, cancelSignal),
    body: { content_type: type, size_bytes: bytes.length },
  });
  const [target, url] = [textOf(place.upload_url), textOf(place.url)];
  const headers = asObject(place.headers) as Record<string, string> | undefined;
  if (!target || !url) throw incomplete('upload_url and url');
  if (!headers) throw incomplete('signed headers');
  // The limit grows with the file: 10,000,000 bytes at 50,000 per second add 200 seconds to the
  // minute, 260 in all.
  const signal = uploadSignal(bytes.length, cancelSignal);
  const file = { method: 'PUT', headers, body: bytes, signal };
  const { ok, status } = await fetchPublicly(target, file);
  if (!ok) throw new Failure(`Pika media upload failed: HTTP ${status}`, { statusCode: status });
  return url;
}

const incomplete = (missing: string) =>
  new Failure(`Pika upload response did not include ${missing}.`, { statusCode: 502 });
