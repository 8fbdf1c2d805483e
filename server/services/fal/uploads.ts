import type { FalClient } from '@fal-ai/client';
import { Failure } from '../../../shared/failure.ts';
import type { MediaKind } from '../../../shared/media-types.ts';
import { fitForClip } from '../../utils/picture-for-clip.ts';
import { inputNotUploaded } from '../providers/input-not-uploaded.ts';
import { extractFalErrorMessage } from './answers.ts';

/**
 * Uploads the media of one request to fal. Each is uploaded once, even if it is used several times.
 */
export function createFalUploads({ storage }: Pick<FalClient, 'storage'>) {
  const begun = () => new Map<string, Promise<string>>();
  const uploads = { image: begun(), video: begun(), audio: begun() };

  /** Uploads one input and returns its address. Web addresses are returned unchanged. */
  async function uploadFalMedia(value: unknown, mediaType: MediaKind) {
    if (!value) return undefined;
    if (typeof value !== 'string') {
      throw new Failure(`Fal ${mediaType} input must be a URL or data URL`);
    }
    if (/^\s*https?:\/\//i.test(value)) return value;
    // Some models recognise an edit by the same address in two fields, so equal inputs must share
    // one upload.
    const upload =
      uploads[mediaType].get(value) ??
      toFalBlob(value, mediaType).then((blob) =>
        storage.upload(blob).catch((error) => {
          const { status: statusCode, body } = error;
          const message = extractFalErrorMessage(body, '');
          const providerError = message ? { message } : undefined;
          throw inputNotUploaded('Fal', error, statusCode && { statusCode, providerError });
        }),
      );
    uploads[mediaType].set(value, upload);
    return upload;
  }

  async function uploadFalMediaList(values: readonly unknown[], mediaType: MediaKind) {
    const given = values.filter(Boolean);
    const addresses = await Promise.all(given.map((value) => uploadFalMedia(value, mediaType)));
    return addresses as string[];
  }

  return {
    uploadFalMedia,
    uploadFalMediaList,
    uploadFalImages: (values: readonly unknown[], max: number) =>
      uploadFalMediaList(values.filter(Boolean).slice(0, max), 'image'),
  };
}

function parseInput(value: string) {
  const text = value.trim();
  const [header = '', type] = /^data:([^;,]*)[^,]*;base64,/i.exec(text) ?? [];
  return { type, bytes: Buffer.from(text.slice(header.length), 'base64') };
}

async function toFalBlob(value: string, mediaType: MediaKind) {
  if (mediaType === 'image') return blob(await normalizeImageForFal(value), 'image/jpeg');
  const { type, bytes } = parseInput(value);
  return blob(bytes, mediaType === 'video' ? 'video/mp4' : type || 'audio/mpeg');
}

const blob = (bytes: Buffer, type: string) => new Blob([bytes as Buffer<ArrayBuffer>], { type });

/** The picture's bytes, reduced to a smaller JPEG if it is too large for fal. */
export const normalizeImageForFal = (dataUrl: string) => fitForClip(parseInput(dataUrl).bytes);
