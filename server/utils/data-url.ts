import { extensionForMediaType } from '../../shared/media-types.ts';

/**
 * The media type and the payload of a base64 data URL that is written in one line. The texts are as
 * large as videos: a pattern that repeats a group would exhaust the stack on them.
 */
export function splitDataUrl(url: string) {
  const [header, type] = /^data:([^;]+);base64,/.exec(url) ?? [];
  if (header === undefined || type === undefined) return undefined;
  const payload = url.slice(header.length);
  return /^.+$/.test(payload) ? { type, payload } : undefined;
}

/** The bytes of any data URL, percent-encoded ones included; nothing when there is no data in it. */
export function readDataUrl(url: string): Buffer | undefined {
  const comma = url.indexOf(',');
  if (comma < 0) return undefined;
  const payload = url.slice(comma + 1);
  return url.slice(0, comma).includes(';base64')
    ? Buffer.from(payload, 'base64')
    : Buffer.from(decodeURIComponent(payload));
}

/** Whether the text is nothing but base64 characters, with its padding at the end. */
export const isBase64 = (text: string) => /^[A-Za-z\d+/]+={0,2}$/.test(text);

/** Inline pictures and videos that become files of their own type. */
const SAVED_TYPES = [
  'image/png',
  'image/jpeg',
  'image/jpg',
  'image/webp',
  'video/mp4',
  'video/webm',
];

/** What a file for the data URL needs, and its size as people read it. */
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
