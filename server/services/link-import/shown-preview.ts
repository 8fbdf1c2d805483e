import type { LinkPreview } from '../../../shared/link-preview.ts';
import { getHostnameLogoCandidates } from '../../../shared/link-urls.ts';
import { openPicture } from '../../utils/pictures.ts';
import { FETCH_TIMEOUT_MS, fetchLinked, USER_AGENT } from './fetch-page.ts';
import { fetchLinkPreview } from './preview.ts';

const MAX_PICTURE_BYTES = 12 * 1024 ** 2;
/** Twice the width at which the pictures are shown, for high-resolution screens. */
const PICTURE_WIDTH = 730;
const LOGO_WIDTH = 128;

/**
 * Fetches a preview whose pictures are data URLs. The window loads no pictures from the web itself,
 * since a project may come from anybody, and its addresses would reveal who opens it.
 */
export async function fetchPreviewWithPictures(link: unknown): Promise<LinkPreview> {
  const preview = await fetchLinkPreview(link);
  const signal = AbortSignal.timeout(FETCH_TIMEOUT_MS);
  const load = (address: string, width: number) =>
    loadPicture(address, width, signal).catch(() => undefined);
  const [picture, ...logos] = await Promise.all([
    preview.imageUrl ? load(preview.imageUrl, PICTURE_WIDTH) : undefined,
    ...getHostnameLogoCandidates(preview.url, preview.faviconUrl).map((address) =>
      load(address, LOGO_WIDTH),
    ),
  ]);
  return { ...preview, imageUrl: picture ?? null, faviconUrl: logos.find(Boolean) ?? '' };
}

async function loadPicture(address: string, width: number, signal: AbortSignal) {
  const headers = { Accept: 'image/*', 'User-Agent': USER_AGENT };
  const response = await fetchLinked(address, { headers, signal });
  const parts: Uint8Array[] = [];
  let size = 0;
  // Leaving the loop cancels the rest of the body.
  for await (const part of response.body ?? []) {
    size += part.length;
    if (!response.ok || size > MAX_PICTURE_BYTES) return undefined;
    parts.push(part);
  }
  const picture = await openPicture(Buffer.concat(parts));
  const small = await picture
    .autoOrient()
    .resize({ width, height: width * 2, fit: 'inside', withoutEnlargement: true })
    .webp({ quality: 78 })
    .toBuffer();
  return `data:image/webp;base64,${small.toString('base64')}`;
}
