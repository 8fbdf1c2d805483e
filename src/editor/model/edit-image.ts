import { resolveMediaUrl } from '../../backend/media-url.ts';

/** The address to load; an inline picture has no query, whatever was put behind it. */
export function normalizeEditImageUrl(sourceUrl: string) {
  const url = resolveMediaUrl(sourceUrl);
  const isInline = url.startsWith('data:') && url.includes(';base64,');
  const queryAt = isInline ? url.indexOf('?', url.indexOf(',')) : -1;
  return queryAt < 0 ? url : url.slice(0, queryAt);
}

/** Canvases that it is drawn on stay readable. */
export async function loadEditImage(sourceUrl: string) {
  const image = new Image();
  image.crossOrigin = 'anonymous';
  await new Promise((resolve, reject) => {
    image.onload = resolve;
    image.onerror = () => reject(new Error('Could not load the image for editing.'));
    image.src = normalizeEditImageUrl(sourceUrl);
  });
  return image;
}
