import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { asObject, fieldsOf, listOf, textOf } from '../../../shared/fields.ts';
import type { LinkImportProgress } from '../../../shared/link-downloads.ts';
import { getXStatusId } from '../../../shared/link-preview.ts';
import { fetchJsonWithTimeout, fetchLinked, USER_AGENT } from './fetch-page.ts';
import { getOEmbedEndpoint } from './preview-sources.ts';
import { cancelled, DownloadFailure, MAX_DOWNLOAD_BYTES, tooLarge } from './run-yt-dlp.ts';

const MIRROR_TIMEOUT_MS = 8000;
/** The highest progress before the file is written. */
const MOST_PERCENT = 99;

export type Report = (
  progress: Pick<LinkImportProgress, 'phase' | 'label' | 'percent' | 'title'>,
) => void;

interface Wording {
  failed(status: number): string;
  tooLarge: string;
}

/** Downloads one file from a mirror, up to the size limit of the library. */
async function downloadRemoteMediaFile(
  url: string,
  target: string,
  signal: AbortSignal,
  wording: Wording,
  onPercent: (percent: number) => void = () => {},
) {
  try {
    const headers = { 'User-Agent': USER_AGENT, Accept: '*/*' };
    const response = await fetchLinked(url, { headers, signal });
    if (!response.ok) {
      await response.body?.cancel();
      const message = wording.failed(response.status);
      throw new DownloadFailure(message, message);
    }
    const whole = Number(response.headers.get('content-length')) || 0;
    const parts: Uint8Array[] = [];
    let size = 0;
    for await (const part of response.body ?? []) {
      size += part.length;
      if (size > MAX_DOWNLOAD_BYTES) throw tooLarge(wording.tooLarge);
      parts.push(part);
      if (whole) onPercent(Math.min(Math.round((size / whole) * 100), MOST_PERCENT));
    }
    await writeFile(target, Buffer.concat(parts));
  } catch (error) {
    throw signal.aborted ? cancelled() : error;
  }
}

/**
 * Downloads a TikTok clip from a mirror, for networks in which TikTok is blocked. Undefined when
 * the mirror doesn't have it.
 */
export async function fetchTikTokFallback(
  link: string,
  folder: string,
  signal: AbortSignal,
  report: Report,
) {
  const endpoint = getOEmbedEndpoint(link);
  if (endpoint?.kind !== 'tiktok') return undefined;
  const payload = fieldsOf(await fetchJsonWithTimeout(endpoint.url, MIRROR_TIMEOUT_MS, signal));
  const data = asObject(payload.data) ?? payload;
  const url = textOf(data.hdplay || data.play || data.wmplay);
  if (!url) return undefined;
  const title = textOf(data.title) || textOf(fieldsOf(data.author).nickname) || 'TikTok';
  const wording = {
    failed: (status: number) => `TikTok fallback download failed (${status}).`,
    tooLarge: 'This TikTok file is larger than Morlavex can import.',
  };
  await downloadRemoteMediaFile(url, join(folder, 'download.mp4'), signal, wording, (percent) =>
    report({ phase: 'downloading', label: 'Downloading media', percent, title }),
  );
  return { title };
}

/** Downloads the pictures of a post on X, which yt-dlp leaves out. */
export async function downloadFxTwitterMedia(
  link: string,
  folder: string,
  signal: AbortSignal,
  report: Report,
) {
  const id = getXStatusId(link);
  if (!id) return 0;
  const address = `https://api.fxtwitter.com/status/${id}`;
  const payload = fieldsOf(await fetchJsonWithTimeout(address, MIRROR_TIMEOUT_MS, signal));
  const post = asObject(payload.tweet) ?? payload;
  const photos = listOf(fieldsOf(post.media).photos).flatMap(
    (photo) => textOf(fieldsOf(photo).url) || [],
  );
  const wording = {
    failed: (status: number) => `A picture of this post could not be downloaded (${status}).`,
    tooLarge: 'A picture of this post is larger than Morlavex can import.',
  };
  for (const [index, url] of photos.entries()) {
    const number = index + 1;
    const percent = Math.min(Math.round((number / photos.length) * 90), MOST_PERCENT);
    report({ phase: 'downloading', label: 'Downloading images', percent });
    // A name that differs from yt-dlp's files, since a picture with a clip's name counts as its
    // thumbnail.
    const file = join(folder, `photo-${String(number).padStart(3, '0')}.jpg`);
    await downloadRemoteMediaFile(url, file, signal, wording);
  }
  return photos.length;
}
