import { existsSync, mkdirSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { type Fields, fieldsOf } from '../../../shared/fields.ts';
import { startPublicProxy } from '../../utils/public-proxy.ts';
import { personalProxy } from './fetch-page.ts';
import type { Report } from './media-mirrors.ts';
import { MAX_DOWNLOAD_BYTES, runYtDlp } from './run-yt-dlp.ts';
import { resolveYtDlpCookieArgs, type YtDlpCookieArgs } from './yt-dlp-cookies.ts';
import { friendlyYtDlpError } from './yt-dlp-errors.ts';
import { resolveYtDlpPath } from './yt-dlp-program.ts';

const PROBE_TIMEOUT_MS = 90_000;
const DOWNLOAD_TIMEOUT_MS = 8 * 60_000;
const GALLERY_PLAYLIST_END = 40;
/** The first option only tells a film from the list around it: some links are nothing but a list. */
const ONE_ENTRY = ['--no-playlist', '--playlist-end', '1'];

/** The window plays H.264 everywhere; whatever else there is comes after it. */
const FORMAT =
  'bv*[vcodec^=avc1]+ba[ext=m4a]/bv*[vcodec^=avc1]+ba/b[vcodec^=avc1]/bv*[ext=mp4]+ba[ext=m4a]/b[ext=mp4][vcodec!=none]/bv*+ba/b[vcodec!=none]/b';
export const RETRY_FORMAT = 'bv*[vcodec^=avc1]+ba/bv*+ba/b';

/**
 * Leaves out what yt-dlp would fetch past every proxy, from wherever a page says. Pictures have no
 * protocol, and the question mark keeps them.
 */
const PROXIED_ONLY = ['--match-filters', 'protocol!~=?rtmp|rtsp|mms|ftp'];

interface Download {
  /** As the person gave it. */
  link: string;
  /** Where the media are fetched. */
  source: string;
  folder: string;
  isGallery: boolean;
  signal: AbortSignal;
  report: Report;
}

export type YtDlp = Awaited<ReturnType<typeof createYtDlp>>;

/** yt-dlp for one link, with the cookies and the way to the network that it may use. */
export async function createYtDlp(order: Download) {
  const { link, source, folder, isGallery, signal, report } = order;
  const program = await resolveYtDlpPath();
  let cookies: YtDlpCookieArgs = await resolveYtDlpCookieArgs(source, folder);
  const { FFMPEG_PATH } = process.env;
  const personal = personalProxy();
  // Pages may lead it to this computer and its neighbours.
  const own = personal ? undefined : await startPublicProxy();
  const env = environmentFor(personal ?? own!.url, folder);
  let oversized = 0;

  const run = (args: readonly string[], timeoutMs: number, onLine?: (line: string) => void) =>
    runYtDlp({
      program,
      env,
      folder,
      timeoutMs,
      signal,
      onLine,
      args: [
        '--ignore-config',
        ...PROXIED_ONLY,
        ...args,
        ...(personal ? ['--proxy', personal] : []),
        ...cookies.args,
        '--',
        source,
      ],
      wordFailure: (details) =>
        friendlyYtDlpError(details, {
          usedCookies: cookies.args.length > 0,
          source: cookies.source,
          url: link,
        }),
    });

  return {
    cookieLabel: cookies.label,
    hasCookies: () => cookies.args.length > 0,
    dropCookies() {
      cookies = { args: [] };
    },
    /** How many files were left out for their size. */
    countOversized: () => oversized,
    close: () => own?.close(),

    /** What the site says of the link; nothing when it says nothing. */
    async probe(): Promise<Fields> {
      const args = [...ONE_ENTRY, '--no-warnings', '--skip-download', '--dump-single-json'];
      try {
        const text = await run(args, PROBE_TIMEOUT_MS);
        return fieldsOf(JSON.parse(text.slice(text.indexOf('{'))));
      } catch (error) {
        if (signal.aborted) throw error;
        return {};
      }
    },

    async download(format = FORMAT) {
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
    },
  };
}

/**
 * The variables also reach what `--proxy` doesn't, and no exception from a proxy is left in them. What
 * is written on the side, such as a copy of a browser's cookies, goes with the download.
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
