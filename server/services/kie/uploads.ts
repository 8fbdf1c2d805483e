/*
 * Replaces inline media in a task's fields with web addresses by uploading them to Kie. The walk
 * goes through nested lists and objects one value at a time and hands each new data URL to the
 * uploader. That repeats failed attempts and chooses one of two endpoints by the length of the
 * base64 text.
 */
import { randomUUID } from 'node:crypto';
import { Failure } from '../../../shared/failure.ts';
import { asObject, type Fields, fieldsOf, textOf } from '../../../shared/fields.ts';
import { extensionForMediaType } from '../../../shared/media-types.ts';
import { pause } from '../../../shared/pause.ts';
import { uploadSignal } from '../providers/ask-service.ts';
import { inputNotUploaded } from '../providers/input-not-uploaded.ts';
import { askKie, kieUploadAddress, refusalOf } from './api.ts';

/**
 * A missing, unreadable or zero setting gives 750 ms.
 */
const RETRY_MS = Number(process.env.KIE_UPLOAD_RETRY_MS) || 750;
const KIE_UPLOAD_MAX_ATTEMPTS = 2;
/** The largest upload as base64 text. Larger media are uploaded as files. */
const LARGEST_IN_TEXT = 10 * 1000 ** 2;

/**
 * The whole match is the header to cut off, and group 1 is the bare type.
 * `data:audio/webm;codecs=opus;base64,AAAA` gives `audio/webm`, without the codec.
 */
const MEDIA = /^data:((?:image|video|audio)\/[^;,]+)[^,]*;base64,/;

/**
 * The task's fields with all inline media replaced by web addresses, since Kie only downloads
 * media. Equal media are uploaded once.
 */
export async function replaceMediaByAddresses(
  { prompt, ...fields }: Fields,
  apiKey: string,
  cancelSignal?: AbortSignal,
) {
  // Keyed by the whole data URL and kept for one call.
  const addresses = new Map<string, string>();
  async function replace(value: unknown): Promise<unknown> {
    if (typeof value === 'string' && MEDIA.test(value)) {
      const address =
        addresses.get(value) ??
        (await uploadBase64MediaToKie({ mediaBase64: value, apiKey, cancelSignal }));
      addresses.set(value, address);
      return address;
    }
    if (Array.isArray(value)) {
      const list = [];
      // One after another on purpose: in parallel, two equal pictures would both miss the map and
      // be uploaded twice.
      for (const one of value) list.push(await replace(one));
      return list;
    }
    return asObject(value) ? replaceIn(value as Fields) : value;
  }
  async function replaceIn(given: Fields) {
    const replaced: Fields = {};
    for (const [name, value] of Object.entries(given)) replaced[name] = await replace(value);
    return replaced;
  }
  // The prompt bypasses the walk, so its text is never taken for media.
  return { prompt, ...(await replaceIn(fields)) };
}

interface Upload {
  /** The file as a data URL. */
  mediaBase64: string;
  apiKey: string;
  uploadPath?: string;
  cancelSignal?: AbortSignal;
}

/**
 * Uploads a file, which Kie keeps for some days, and returns its address. Uploads are free, so a
 * failed one is repeated.
 */
export async function uploadBase64MediaToKie(media: Upload) {
  if (!media.mediaBase64) {
    throw new Failure('uploadBase64MediaToKie: mediaBase64 is required');
  }
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await upload(media);
    } catch (error) {
      const isAnswered = error instanceof Failure;
      // A `Failure` without a status counts as 0 and is final, like a 4xx answer. Failures from
      // 500 up and errors of other kinds get the second attempt.
      if (isAnswered && (error.statusCode ?? 0) < 500) throw error;
      if (attempt === KIE_UPLOAD_MAX_ATTEMPTS || media.cancelSignal?.aborted) {
        throw isAnswered ? error : inputNotUploaded('Kie', error);
      }
    }
    await pause(RETRY_MS);
  }
}

async function upload({ mediaBase64, apiKey, uploadPath = 'media', cancelSignal }: Upload) {
  // Text without a matching header is taken as bare base64: the header is empty, so `slice(0)`
  // keeps all of it.
  const [header = '', type = 'application/octet-stream'] = MEDIA.exec(mediaBase64) ?? [];
  const payload = mediaBase64.slice(header.length);
  // The random part prevents a later file from replacing an earlier one of the same name.
  const fileName = `input_${Date.now()}_${randomUUID()}.${extensionForMediaType(type) ?? 'bin'}`;
  const place = { uploadPath, fileName };
  const question = { apiKey, signal: uploadSignal(payload.length, cancelSignal) };
  // The limit counts base64 characters, four for three bytes, so 10,000,000 of them are about 7.5
  // MB of media. Exactly that many still go as text.
  const answer =
    payload.length > LARGEST_IN_TEXT
      ? await askKie(kieUploadAddress('/api/file-stream-upload'), {
          ...question,
          body: await toForm(Buffer.from(payload, 'base64'), type, place),
        })
      : await askKie(kieUploadAddress('/api/file-base64-upload'), {
          ...question,
          body: { base64Data: `data:${type};base64,${payload}`, ...place },
        });
  const { downloadUrl, fileUrl } = fieldsOf(answer.data);
  const address = textOf(downloadUrl) || textOf(fileUrl);
  // The body's own code has to be 200 too; an address alone isn't enough.
  if (answer.code === 200 && address) return address;
  throw refusalOf(answer, 'Failed to upload media to Kie', 'Unknown error');
}

async function toForm(
  bytes: Buffer,
  type: string,
  place: { uploadPath: string; fileName: string },
) {
  const { FormData } = await import('undici');
  const form = new FormData();
  form.append('file', new Blob([bytes as Buffer<ArrayBuffer>], { type }), place.fileName);
  // Adds `uploadPath` and `fileName` under the names that the base64 request uses.
  for (const [name, value] of Object.entries(place)) form.append(name, value);
  return form;
}
