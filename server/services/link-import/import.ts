/*
 * Imports the media of a link into the library for one node. Each import gets an abort controller,
 * registered under its node, and a temporary folder through which the steps hand over their work.
 * yt-dlp downloads into that folder first, with retries and mirrors when it fails; then the folder
 * is read, completed and judged, and the chosen files are saved. Cancelling aborts the controller,
 * which the steps check or pass on, and files that were already saved are taken out again.
 */
import { mkdtempSync, readdirSync, rmSync, statSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Failure, messageOf } from '../../../shared/failure.ts';
import { textOf } from '../../../shared/fields.ts';
import type { LinkImportProgress, LinkImportResult } from '../../../shared/link-downloads.ts';
import { getXStatusId, getYouTubeVideoId } from '../../../shared/link-preview.ts';
import {
  getLinkDisplayTitle,
  getLinkSupport,
  isSocialGalleryUrl,
  readLink,
  threadsToInstagramUrl,
} from '../../../shared/link-urls.ts';
import { isFFmpegAvailable } from '../../utils/ffmpeg.ts';
import { installAdvice } from '../../utils/installed-programs.ts';
import { runAtExit } from '../../utils/run-program.ts';
import {
  deleteAssetHistoryItem,
  type MediaFolders,
  saveAssetHistoryFromFile,
} from '../library/asset-history-store.ts';
import {
  collectDownloadedFiles,
  type DownloadedFile,
  isClip,
  isPicture,
  isUnmerged,
} from './downloaded-files.ts';
import { downloadFxTwitterMedia, fetchTikTokFallback, type Report } from './media-mirrors.ts';
import { cancelled, DownloadFailure, tooLarge } from './run-yt-dlp.ts';
import { createYtDlp, YTDLP_RETRY_FORMAT, type YtDlp } from './yt-dlp.ts';
import {
  isCookieAccessError,
  isFormatUnavailableError,
  isNoVideoExtractorError,
} from './yt-dlp-errors.ts';

interface LinkImport extends MediaFolders {
  url: string;
  /** The node that started the import. It can have one import at a time, and cancel it. */
  nodeId?: string;
  /**
   * Saved with the files; if it is empty, the title is saved instead.
   */
  prompt?: string;
  onProgress?(progress: LinkImportProgress): void;
}

/**
 * The imports that can be cancelled, by node id. A cancelled one leaves the map at once, though
 * its download may still be ending.
 */
const running = new Map<string, AbortController>();

/**
 * Cancels a node's import. The node can start a new one at once, while the old one is still being
 * ended.
 */
export function cancelLinkImport(nodeId: string) {
  running.get(nodeId)?.abort();
  // False if the node had no import.
  return running.delete(nodeId);
}

/**
 * Folders with this prefix are deleted once they are old, so nothing else may use it in the
 * temporary folder.
 */
const PREFIX = 'morlavex-link-';
const DAY_MS = 24 * 60 * 60_000;

/** Deletes the download folders of killed processes, since they may contain cookies. */
function removeForgotten() {
  for (const name of readdirSync(tmpdir()).filter((name) => name.startsWith(PREFIX))) {
    const folder = join(tmpdir(), name);
    // Inside the loop, so that one folder that can't be removed doesn't keep the others.
    try {
      // A day is the margin that keeps the folders of other running processes from being deleted.
      if (Date.now() - statSync(folder).mtimeMs > DAY_MS) rmSync(folder, REMOVAL);
    } catch {
      // The folder belongs to another user.
    }
  }
}

/**
 * `force` accepts a folder that is already gone, and `maxRetries` has Node try again while a file
 * in it is still busy.
 */
const REMOVAL = { recursive: true, force: true, maxRetries: 5 };

/** Downloads the media of a link and saves them in the library. */
export async function importLinkMedia(order: LinkImport): Promise<LinkImportResult> {
  const { url: link, reason } = getLinkSupport(order.url);
  if (!link) throw createJobError(reason ?? '');
  // An import without a node gets a key of its own, so it never blocks another.
  const nodeId = order.nodeId || crypto.randomUUID();
  if (running.has(nodeId)) {
    throw new Failure('This link is already downloading.', {
      code: 'LINK_IN_PROGRESS',
      statusCode: 409,
    });
  }
  const control = new AbortController();
  // There is no `await` between the check above and this line, so two calls for the same node
  // can't both get through.
  running.set(nodeId, control);
  removeForgotten();
  const folder = mkdtempSync(join(tmpdir(), PREFIX));
  // Covers the end of the process during a download. It must be synchronous, because nothing
  // asynchronous finishes at exit.
  const forget = runAtExit(() => rmSync(folder, REMOVAL));
  try {
    // The `await` makes the `finally` block wait; otherwise the folder would be deleted under the
    // running download.
    return await download(order, link, folder, control.signal);
  } catch (error) {
    // After an abort, whatever error the steps ended with is reported as a cancellation.
    throw control.signal.aborted ? cancelled() : error;
  } finally {
    // After a cancellation the node may already have a new import under this key, which must stay.
    if (running.get(nodeId) === control) running.delete(nodeId);
    forget();
    // A folder that can't be removed must not replace the result or the error of the import.
    await rm(folder, REMOVAL).catch(() => {});
  }
}

const createJobError = (message: string, code = 'LINK_IMPORT_FAILED', statusCode = 400) =>
  new Failure(message, { code, statusCode });

async function download(order: LinkImport, link: string, folder: string, signal: AbortSignal) {
  const { nodeId, onProgress } = order;
  let title: string | undefined;
  // Reads `title` at the time of each call, so reports carry it from the moment it is known.
  const report: Report = (progress) => onProgress?.({ nodeId, url: link, title, ...progress });
  report({ phase: 'preparing', label: 'Preparing yt-dlp' });
  // yt-dlp is given the Instagram address of a Threads post if there is one, while the library
  // keeps the user's own link.
  const source = threadsToInstagramUrl(link) ?? link;
  const isGallery = isSocialGalleryUrl(link) || isSocialGalleryUrl(source);
  const ytDlp = await createYtDlp({ link, source, folder, signal, report, isGallery });
  try {
    report({ phase: 'preparing', label: ytDlp.cookieLabel ?? 'Fetching media info' });
    const about = await ytDlp.probe();
    const said = textOf(about.title) || textOf(about.fulltitle);
    const site = textOf(about.extractor_key) || textOf(about.extractor);
    title = getLinkDisplayTitle({ preview: { title: said, siteName: site }, url: link });
    report({ phase: 'preparing', label: 'Starting download' });

    const work = { link, folder, signal, report, ytDlp };
    const mirrored = await fetchFiles(work);
    title = mirrored?.title ?? title;
    // Also needed after a mirror, since the files are known only from the folder.
    const files = await complete(work);
    report({ phase: 'saving', label: 'Saving to library', percent: 98 });
    const metadata = {
      sourceUrl: link,
      extractor: mirrored ? 'TikTokFallback' : textOf(about.extractor) || site || undefined,
      originalTitle: mirrored?.title ?? (said || title),
    };
    return await saveAll(order, files, { title, link, metadata, signal });
  } finally {
    ytDlp.close();
  }
}

interface Work {
  link: string;
  folder: string;
  signal: AbortSignal;
  report: Report;
  ytDlp: YtDlp;
}

/**
 * Downloads the files in the first way that works. Returns the mirror's details if they came from a
 * mirror.
 */
async function fetchFiles({ link, folder, signal, report, ytDlp }: Work) {
  // The latest failure of yt-dlp, or undefined after a success. The steps below decide by it
  // whether to go on.
  let trouble: DownloadFailure | undefined;
  const attempt = async (format?: string) => {
    try {
      await ytDlp.download(format);
      trouble = undefined;
    } catch (error) {
      // A cancellation, or an error that isn't yt-dlp's, ends the import at once, without further
      // attempts.
      if (signal.aborted || !(error instanceof DownloadFailure)) throw error;
      trouble = error;
    }
  };
  const retryWithoutCookies = () => {
    report({ phase: 'preparing', label: 'Retrying without browser cookies' });
    ytDlp.dropCookies();
    return attempt();
  };

  await attempt();
  // Cookies that can't be read say nothing about the link itself, so it gets a second chance
  // without them.
  if (trouble && ytDlp.hasCookies() && isCookieAccessError(trouble.details)) {
    await retryWithoutCookies();
  }
  if (!trouble) return undefined;
  if (readLink(link)?.service === 'tiktok') {
    report({ phase: 'preparing', label: 'Using TikTok fallback' });
    // Remains of the failed attempt would otherwise be saved along with the mirror's files.
    for (const { path } of await collectDownloadedFiles(folder)) rmSync(path);
    const mirrored = await unlessOffline(fetchTikTokFallback(link, folder, signal, report));
    if (mirrored) return mirrored;
    throw trouble;
  }
  // A site may offer other formats to a signed-in user, so the same link is tried without cookies.
  if (ytDlp.hasCookies() && isFormatUnavailableError(trouble.details)) {
    await retryWithoutCookies();
    if (trouble) throw trouble;
    return undefined;
  }
  // This error can mean a post that has just pictures. Any other is final.
  if (!isNoVideoExtractorError(trouble.details)) throw trouble;
  if (getXStatusId(link)) {
    report({ phase: 'preparing', label: 'Downloading images' });
    const pictures = downloadFxTwitterMedia(link, folder, signal, report);
    if (!(await unlessOffline(pictures))) throw trouble;
  } else report({ phase: 'preparing', label: 'Saving images' });
  // Files may still be missing here; `complete` looks at the folder and decides.
  return undefined;
}

/** Ignores that a mirror can't be reached, because yt-dlp's own error is more helpful. */
const unlessOffline = <Answer>(asking: Promise<Answer>) =>
  asking.catch((error) => {
    // A Failure already has a message for people, so it is passed on. Other errors become
    // undefined, which the callers treat as no help from the mirror.
    if (error instanceof Failure) throw error;
    return undefined;
  });

const MUXED_SERVICES = ['youtube', 'reddit', 'instagram', 'tiktok'];

/** The downloaded files, including pictures that yt-dlp leaves out. */
async function complete(work: Work): Promise<DownloadedFile[]> {
  const { link, folder, signal, report, ytDlp } = work;
  let files = await collectDownloadedFiles(folder);
  // With none or one picture from an X post, the mirror is asked whether there are more.
  if (getXStatusId(link) && files.filter(isPicture).length < 2) {
    report({ phase: 'preparing', label: 'Downloading images' });
    try {
      await downloadFxTwitterMedia(link, folder, signal, report);
    } catch (error) {
      // If there is already a clip, missing pictures are not worth failing for.
      if (signal.aborted || files.length === 0) throw error;
      console.warn('[Links] no pictures:', messageOf(error));
    }
    files = await collectDownloadedFiles(folder);
  }
  // Of a clip that was too large, the thumbnail may still be here.
  const oversized = ytDlp.countOversized();
  // With one film too large, one picture is taken for its thumbnail and the import fails; two
  // pictures are more than that explains, so they are saved.
  if (oversized > 0 && !files.some(isClip) && files.filter(isPicture).length <= oversized) {
    throw tooLarge();
  }
  if (files.length === 0) throw createJobError('yt-dlp finished without a media file.');
  if (isUnmerged(files)) throw ffmpegMissing();
  // For these services a file with sound alone means that the video was missed. Elsewhere sound
  // may be just what the link offers, and it is saved.
  const isMuxed = MUXED_SERVICES.includes(readLink(link)?.service ?? '') || getYouTubeVideoId(link);
  if (!isMuxed || !isSound(files)) return files;

  report({ phase: 'preparing', label: 'Retrying video mux' });
  await ytDlp.download(YTDLP_RETRY_FORMAT);
  files = await collectDownloadedFiles(folder);
  if (!isSound(files)) return files;
  // If a retry still gives sound alone and FFmpeg is missing, that is named as the cause. With
  // FFmpeg there, or with no files at all, the link is to blame.
  throw files.length === 0 || (await isFFmpegAvailable())
    ? createJobError('This link did not expose a downloadable video format.', 'YTDLP_FAILED', 422)
    : ffmpegMissing();
}

const ffmpegMissing = () =>
  createJobError(
    `ffmpeg is missing, so Morlavex cannot mux social video. Install ffmpeg and try again. ${installAdvice('ffmpeg')}`,
    'FFMPEG_MISSING',
    500,
  );

/**
 * Also true for an empty list, so callers must check for that themselves.
 */
const isSound = (files: readonly DownloadedFile[]) => files.every(({ kind }) => kind === 'audio');

const TYPES = { image: 'images', video: 'videos', audio: 'audios' } as const;

interface Description {
  title: string;
  metadata: object;
}

/** The files to save: several pictures, or else the clips, or else the first file. */
function chooseFiles(files: readonly DownloadedFile[]) {
  // One picture beside a clip gives the clip, two pictures beside a clip give the pictures, and
  // sound alone gives its first file.
  const pictures = files.filter(isPicture);
  const clips = files.filter(isClip);
  if (pictures.length > 1 || (pictures.length === 1 && clips.length === 0)) return pictures;
  return clips.length > 0 ? clips : files.slice(0, 1);
}

async function saveAll(
  order: LinkImport,
  files: readonly DownloadedFile[],
  { title, link, metadata, signal }: Pick<Work, 'link' | 'signal'> & Description,
): Promise<LinkImportResult> {
  const wanted = chooseFiles(files);
  const [first] = wanted;
  if (!first?.kind)
    throw createJobError('This link downloaded a file type Morlavex cannot import yet.');
  const { imagesDir, videosDir, audiosDir, prompt } = order;
  // One type is enough for all: the chosen files are all pictures, all clips, or a single file.
  const place = { imagesDir, videosDir, audiosDir, type: TYPES[first.kind] };
  const saved = [];
  // An import that was cancelled before saving goes through the empty list to the cancellation
  // below.
  for (const { path: filePath, mimeType } of signal.aborted ? [] : wanted) {
    const item = { ...place, filePath, mimeType, prompt: prompt || title, metadata };
    saved.push(await saveAssetHistoryFromFile(item));
    if (signal.aborted) break;
  }
  if (signal.aborted) {
    // A cancelled import leaves nothing in the library, so the files saved before the abort are
    // deleted again.
    for (const { id } of saved) deleteAssetHistoryItem({ ...place, assetId: id });
    throw cancelled();
  }
  // At least one file was saved: `wanted` isn't empty, and an aborted import has already thrown.
  const [{ url, id, filename }] = saved as [(typeof saved)[number]];
  return {
    success: true,
    url,
    id,
    filename,
    mediaType: first.kind,
    mimeType: first.mimeType,
    ...(saved.length > 1 && { urls: saved.map((one) => one.url) }),
    title,
    sourceUrl: link,
  };
}
