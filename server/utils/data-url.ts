import { Failure } from '../../shared/failure.ts';
import { extensionForMediaType } from '../../shared/media-types.ts';

/**
 * Splits a base64 data URL into its media type and its payload. Data URLs can be as large as
 * videos, and a pattern with a repeated group would overflow the stack on them.
 */
export function splitDataUrl(url: string) {
  const [header, type] = /^data:([^;]+);base64,/.exec(url) ?? [];
  if (header === undefined || type === undefined) return undefined;
  const payload = url.slice(header.length);
  return /^.+$/.test(payload) ? { type, payload } : undefined;
}

/** The media type and the payload of a base64 data URL. Throws for anything else. */
export function parseDataUrl(dataUrl: unknown) {
  if (typeof dataUrl !== 'string' || !dataUrl) throw new Failure('Expected a base64 data URL');
  const { type: mimeType, payload: base64 } = splitDataUrl(dataUrl) ?? {};
  if (!mimeType || !base64) throw new Failure('Expected a base64 data URL with a MIME type');
  return { mimeType, base64 };
}

/**
 * The bytes of a data URL, whether it is base64 or percent-encoded; undefined when it holds no
 * data.
 */
export function readDataUrl(url: string): Buffer | undefined {
  const comma = url.indexOf(',');
  if (comma < 0) return undefined;
  const payload = url.slice(comma + 1);
  return url.slice(0, comma).includes(';base64')
    ? Buffer.from(payload, 'base64')
    : Buffer.from(decodeURIComponent(payload));
}

/** Whether the text is valid base64 in a single line. */
export const isBase64 = (text: string) => /^[A-Za-z\d+/]+={0,2}$/.test(text);

/** The media types that are saved as files when they are found inline. */
const SAVED_TYPES = [
  'image/png',
  'image/jpeg',
  'image/jpg',
  'image/webp',
  'video/mp4',
  'video/webm',
];

/** The bytes, the extension and the readable size of an inline picture or video. */
export function decodeMedia(value: unknown, furtherTypes: string[] = []) {
  const { type = '', payload = '' } = (typeof value === 'string' && splitDataUrl(value)) || {};
  if (![...SAVED_TYPES, ...furtherTypes].includes(type)) return undefined;
  const bytes = Buffer.from(payload, 'base64');
  const extension = extensionForMediaType(type) ?? '';
  const kilobytes = bytes.length / 1024;
  return type.startsWith('image/')
    ? { family: 'image' as const, bytes, extension, size: `${kilobytes.toFixed(1)} KB` }
    : { family: 'video' as const, bytes, extension, size: `${(kilobytes / 1024).toFixed(2)} MB` };
}
