import { fromBase64, toBase64 } from '../base64.ts';

// This module also runs in a page, where there is no Buffer.

const NOT_A_DATA_URL = 'Managed media input must be a data URL.';

export type LibraryReader = (
  path: string,
) => Promise<{ bytes: Uint8Array; mediaType?: string } | undefined>;

export interface InputMedia {
  mediaType: string;
  base64: string;
}

export const toDataUrl = (bytes: Uint8Array, mediaType: string) =>
  `data:${mediaType};base64,${toBase64(bytes)}`;

export function parseDataUrl(dataUrl: string): InputMedia {
  const comma = dataUrl.indexOf(',');
  const header = /^data:([^;,]*)(;base64)?$/i.exec(dataUrl.slice(0, Math.max(0, comma)));
  if (!header) throw new Error(NOT_A_DATA_URL);
  const payload = dataUrl.slice(comma + 1);
  return {
    mediaType: header[1] || 'image/png',
    base64: header[2]
      ? payload.replace(/\s+/g, '')
      : toBase64(new TextEncoder().encode(decodeURIComponent(payload))),
  };
}

export const toBlob = ({ mediaType, base64 }: InputMedia) =>
  new Blob([fromBase64(base64)], { type: mediaType });

/** Creates a function that reads inputs, which are data URLs or library paths. */
export function createInputReader(readLibraryAsset?: LibraryReader) {
  return async (value: string): Promise<InputMedia> => {
    if (/^data:/i.test(value)) return parseDataUrl(value);
    const asset = (await readLibraryAsset?.(value)) ?? (await readFromOwnPage(value));
    if (!asset) throw new Error(NOT_A_DATA_URL);
    return { mediaType: asset.mediaType || 'image/png', base64: toBase64(asset.bytes) };
  };
}

/** Reads library media in a page that the backend has served. */
async function readFromOwnPage(path: string) {
  const { location } = globalThis as { location?: { origin: string } };
  if (!location || !path.startsWith('/library/')) return undefined;
  const address = new URL(path, location.origin);
  // A path with ".." could lead out of the library.
  if (address.origin !== location.origin || !address.pathname.startsWith('/library/')) {
    return undefined;
  }
  const response = await fetch(address);
  if (!response.ok) return undefined;
  return {
    bytes: new Uint8Array(await response.arrayBuffer()),
    mediaType: response.headers.get('content-type') || 'application/octet-stream',
  };
}
