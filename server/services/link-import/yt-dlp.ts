import { dirname, join } from 'node:path';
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

/** The window plays H.264 everywhere; whatever else there is comes after it. */
const FORMAT =
  'bv*[vcodec^=avc1]+ba[ext=m4a]/bv*[vcodec^=avc1]+ba/b[vcodec^=avc1]/bv*[ext=mp4]+ba[ext=m4a]/b[ext=mp4][vcodec!=none]/bv*+ba/b[vcodec!=none]/b';
export const RETRY_FORMAT = 'bv*[vcodec^=avc1]+ba/bv*+ba/b';

interface Download {
  source: string;
  folder: string;
  isGallery: boolean;
  signal: AbortSignal;
  report: Report;
}

export type YtDlp = Awaited<ReturnType<typeof createYtDlp>>;

/** yt-dlp for one link, with the cookies and the way to the network that it may use. */
export async function createYtDlp({ source, folder, isGallery, signal, report }: Download) {
  const program = await resolveYtDlpPath();
  let cookies: YtDlpCookieArgs = await resolveYtDlpCookieArgs(source, folder);
  const { FFMPEG_PATH } = process.env;
  const personal = personalProxy();
  // Pages may lead it to this computer and its neighbours.
  const own = personal ? undefined : await startPublicProxy();

  const run = (args: readonly string[], timeoutMs: number, onLine?: (line: string) => void) =>
    runYtDlp({
      ...{ program, folder, timeoutMs, signal, onLine },
      args: [
        ...['--ignore-config', ...args, '--proxy', personal || own!.url],
        ...[...cookies.args, '--', source],
      ],
      wordFailure: (details) =>
        friendlyYtDlpError(details, {
          ...{ usedCookies: cookies.args.length > 0, source: cookies.source, url: source },
        }),
    });

  return {
    cookieLabel: cookies.label,
    hasCookies: () => cookies.args.length > 0,
    dropCookies() {
      cookies = { args: [] };
    },
    close: () => own?.close(),

    /** What the site says of the link; nothing when it says nothing. */
    async probe(): Promise<Fields> {
      const args = ['--no-playlist', '--no-warnings', '--skip-download', '--dump-single-json'];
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
        ...['--yes-playlist', '--playlist-end', `${GALLERY_PLAYLIST_END}`],
        ...['--ignore-no-formats-error', '--write-thumbnail', '--convert-thumbnails', 'jpg'],
      ];
      await run(
        [
          ...(isGallery ? gallery : ['--no-playlist']),
          ...['--no-warnings', '--newline', '--restrict-filenames', '--retries', '2'],
          ...['--fragment-retries', '2', '--socket-timeout', '20'],
          ...['--max-filesize', `${MAX_DOWNLOAD_BYTES}`],
          ...(isGallery ? [] : ['-f', format]),
          ...['--merge-output-format', 'mp4'],
          ...(FFMPEG_PATH ? ['--ffmpeg-location', dirname(FFMPEG_PATH)] : []),
          ...['-o', join(folder, name)],
        ],
        DOWNLOAD_TIMEOUT_MS,
        (line) => {
          const progress = parseYtDlpProgress(line);
          if (progress) report(progress);
        },
      );
    },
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
