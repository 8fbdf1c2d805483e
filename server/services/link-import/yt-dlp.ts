import { existsSync, mkdirSync, readdirSync, rmSync, statSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { type Fields, fieldsOf } from '../../../shared/fields.ts';
import { isFFmpegAvailable } from '../../utils/ffmpeg.ts';
import { startPublicProxy } from '../../utils/public-proxy.ts';
import { userProxy } from '../../utils/user-proxy.ts';
import type { Report } from './media-mirrors.ts';
import { isTooLarge, MAX_DOWNLOAD_BYTES, runYtDlp } from './run-yt-dlp.ts';
import { resolveYtDlpCookieArgs, type YtDlpCookieArgs } from './yt-dlp-cookies.ts';
import { friendlyYtDlpError } from './yt-dlp-errors.ts';
import { isCarefulWithCookies, resolveYtDlpPath } from './yt-dlp-program.ts';

const PROBE_TIMEOUT_MS = 90_000;
const DOWNLOAD_TIMEOUT_MS = 8 * 60_000;
const GALLERY_PLAYLIST_END = 40;
/**
 * Options for a single video. `--no-playlist` is not enough, since some links consist only of a
 * list.
 */
const ONE_ENTRY = ['--no-playlist', '--playlist-end', '1'];

/** The preferred formats: H.264 first, which the window can play everywhere. */
const YTDLP_FORMAT =
  'bv*[vcodec^=avc1]+ba[ext=m4a]/bv*[vcodec^=avc1]+ba/b[vcodec^=avc1]/bv*[ext=mp4]+ba[ext=m4a]/b[ext=mp4][vcodec!=none]/bv*+ba/b[vcodec!=none]/b';
/** Without FFmpeg, pictures and sound can't be joined, so a file that already has both comes first. */
const FORMAT_WITHOUT_FFMPEG = `b[vcodec^=avc1]/b[ext=mp4][vcodec!=none]/b[vcodec!=none]/${YTDLP_FORMAT}`;
export const YTDLP_RETRY_FORMAT = 'bv*[vcodec^=avc1]+ba/bv*+ba/b';

/**
 * Excludes protocols for which yt-dlp doesn't use the proxy. The question mark keeps pictures,
 * which have no protocol.
 */
const PROXIED_ONLY = ['--match-filters', 'protocol!~=?rtmp|rtsp|mms|ftp'];

interface Download {
  /** The link as the user gave it. */
  link: string;
  /** The link from which the media are downloaded. */
  source: string;
  folder: string;
  isGallery: boolean;
  signal: AbortSignal;
  report: Report;
}

export type YtDlp = Awaited<ReturnType<typeof createYtDlp>>;

/** Prepares yt-dlp for one link, with its cookies and its proxy. */
export async function createYtDlp(order: Download) {
  const { link, source, folder, isGallery, signal, report } = order;
  const program = await resolveYtDlpPath();
  let cookies: YtDlpCookieArgs = await resolveYtDlpCookieArgs(source, folder);
  const isOutdated = cookies.args.length > 0 && !(await isCarefulWithCookies(program));
  if (isOutdated) cookies = { args: [], label: 'Going on without cookies: yt-dlp is too old' };
  const { FFMPEG_PATH } = process.env;
  // Without this proxy, a page could make yt-dlp send requests to this computer or its local network.
  const proxy = await startPublicProxy(userProxy());
  const env = environmentFor(proxy.url, folder);
  let oversized = 0;

  const run = (args: readonly string[], timeoutMs: number, onLine?: (line: string) => void) =>
    runYtDlp({
      program,
      env,
      folder,
      timeoutMs,
      signal,
      onLine,
      args: ['--ignore-config', ...PROXIED_ONLY, ...args, ...cookies.args, '--', source],
      wordFailure: (details) =>
        friendlyYtDlpError(details, {
          usedCookies: cookies.args.length > 0,
          source: cookies.source,
          isOutdated,
          url: link,
        }),
    });

  async function download(format: string, preference: readonly string[] = []) {
    const name = isGallery ? 'download-%(autonumber)03d.%(ext)s' : 'download.%(ext)s';
    const gallery = [
      '--yes-playlist',
      '--playlist-end',
      `${GALLERY_PLAYLIST_END}`,
      '--ignore-no-formats-error',
      '--write-thumbnail',
      '--convert-thumbnails',
      'jpg',
    ];
    oversized = 0;
    await run(
      [
        ...(isGallery ? gallery : ONE_ENTRY),
        '--no-warnings',
        '--newline',
        '--restrict-filenames',
        '--retries',
        '2',
        '--fragment-retries',
        '2',
        '--socket-timeout',
        '20',
        '--max-filesize',
        `${MAX_DOWNLOAD_BYTES}`,
        ...(isGallery ? [] : ['-f', format]),
        ...preference,
        '--merge-output-format',
        'mp4',
        ...(FFMPEG_PATH && existsSync(FFMPEG_PATH)
          ? ['--ffmpeg-location', dirname(resolve(FFMPEG_PATH))]
          : []),
        '-o',
        join(folder, name),
      ],
      DOWNLOAD_TIMEOUT_MS,
      (line) => {
        if (/larger than max-filesize/.test(line)) oversized += 1;
        const progress = parseYtDlpProgress(line);
        if (progress) report(progress);
      },
    );
  }

  return {
    cookieLabel: cookies.label,
    hasCookies: () => cookies.args.length > 0,
    dropCookies() {
      cookies = { args: [] };
    },
    /** The number of files that were left out because of their size. */
    countOversized: () => oversized,
    close: proxy.close,

    /** The site's details about the link; empty when there are none. */
    async probe(): Promise<Fields> {
      const args = [
        ...ONE_ENTRY,
        '--no-warnings',
        '--skip-download',
        // Posts with only pictures have a title, too.
        '--ignore-no-formats-error',
        '--dump-single-json',
      ];
      try {
        const text = await run(args, PROBE_TIMEOUT_MS);
        return fieldsOf(JSON.parse(text.slice(text.indexOf('{'))));
      } catch (error) {
        if (signal.aborted) throw error;
        return {};
      }
    },

    /** Downloads the best quality or, of what is too large, a smaller size if there is one. */
    async download(wanted?: string) {
      const best = (await isFFmpegAvailable()) ? YTDLP_FORMAT : FORMAT_WITHOUT_FFMPEG;
      const format = wanted ?? best;
      try {
        await download(format);
        if (oversized === 0) return;
      } catch (error) {
        if (!isTooLarge(error)) throw error;
      }
      report({ phase: 'preparing', label: 'Trying a smaller size' });
      removeUnfinished(folder, { isGallery });
      await download(format, ['-S', 'res:480']);
    },
  };
}

/** Removes what a download has left. In a gallery, the finished files stay. */
function removeUnfinished(folder: string, { isGallery }: { isGallery: boolean }) {
  for (const name of readdirSync(folder).filter((name) => name.startsWith('download'))) {
    const path = join(folder, name);
    const isFinished = !/\.part\b|\.ytdl$/.test(name) && statSync(path).size <= MAX_DOWNLOAD_BYTES;
    if (!isGallery || !isFinished) rmSync(path);
  }
}

/**
 * The environment for yt-dlp. It sets the proxy, also for the programs that yt-dlp starts, and
 * removes exceptions from it. Temporary files, such as copies of a
 * browser's cookies, go into the download's folder.
 */
function environmentFor(proxy: string, folder: string): NodeJS.ProcessEnv {
  const side = join(folder, 'side');
  mkdirSync(side, { recursive: true });
  const kept = Object.entries(process.env).filter(([name]) => !/_proxy$/i.test(name));
  return {
    ...Object.fromEntries(kept),
    http_proxy: proxy,
    https_proxy: proxy,
    ftp_proxy: proxy,
    TMPDIR: side,
    TEMP: side,
    TMP: side,
  };
}

export function parseYtDlpProgress(line: string): Parameters<Report>[0] | undefined {
  const [, percent] = /\[download\]\s+(\d+(?:\.\d+)?)%/i.exec(line) ?? [];
  if (percent) {
    return { phase: 'downloading', label: 'Downloading media', percent: Number(percent) };
  }
  if (/\[(?:Merger|ExtractAudio|VideoConvertor)\]|\[Fixup/i.test(line)) {
    return { phase: 'saving', label: 'Muxing media', percent: 96 };
  }
  if (/\[info\]|Extracting/i.test(line)) {
    return { phase: 'preparing', label: 'Fetching media info' };
  }
  return undefined;
}
