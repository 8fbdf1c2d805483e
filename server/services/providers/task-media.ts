/*
 * Turns the record of a provider's task into a list of media, where an entry holds either bytes or
 * an address with the headers and proxy for fetching it.
 */
import { pictureExtension, type ResultKind } from './fetch-result.ts';
import type { GeneratedMedia, ProviderTaskRecord } from './provider-adapter.ts';

const JPEG_START = 0xff;

/** The results in a task's record. */
export function mediaOfTask(type: ResultKind, record: ProviderTaskRecord): GeneratedMedia[] {
  if (record.media) return record.media;
  const { imageResultUrls, resultUrls, imageBuffers, videoBuffer, imageBuffer } = record;
  const { resultHeaders: headers, resultProxy: proxy } = record;
  const urls = imageResultUrls ?? resultUrls ?? [];
  const single = videoBuffer ?? imageBuffer;
  const buffers = type === 'image' && imageBuffers?.length ? imageBuffers : single ? [single] : [];
  // Bytes and addresses are paired by position, and bytes win. With three addresses and one
  // buffer, the first entry holds the bytes and the other two hold their addresses.
  const count = Math.max(urls.length, buffers.length);
  const media = Array.from({ length: count }, (_, index): GeneratedMedia[] => {
    const [bytes, url] = [buffers[index], urls[index] ?? undefined];
    const mimeType = bytes?.[0] === JPEG_START ? 'image/jpeg' : undefined;
    const extension = type === 'video' ? 'mp4' : pictureExtension(url, mimeType);
    return bytes ? [{ bytes, extension }] : url ? [{ url, headers, proxy }] : [];
  }).flat();
  // A video task gives one entry at most.
  return type === 'image' ? media : media.slice(0, 1);
}
