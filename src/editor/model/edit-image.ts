import { blobToDataUrl } from '../../backend/data-url.ts';
import { resolveMediaUrl } from '../../backend/media-url.ts';

/** The address to load. An inline picture may have a query behind its data, which is removed. */
export function normalizeEditImageUrl(sourceUrl: string) {
  const url = resolveMediaUrl(sourceUrl);
  const isInline = url.startsWith('data:') && url.includes(';base64,');
  const queryAt = isInline ? url.indexOf('?', url.indexOf(',')) : -1;
  return queryAt < 0 ? url : url.slice(0, queryAt);
}

/** Loads the picture so that canvases on which it is drawn can be read again. */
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

/** The picture as text, for messages to a service. */
export async function toDataUrl(picture: Blob) {
  const url = await blobToDataUrl(picture);
  if (!url) throw new Error('Could not encode the edited image.');
  return url;
}
