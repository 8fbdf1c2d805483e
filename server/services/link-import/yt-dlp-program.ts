import { hash } from 'node:crypto';
import { chmodSync, existsSync, mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { Failure } from '../../../shared/failure.ts';
import { APPLICATION_FOLDER } from '../../application-folder.ts';
import { writeFileAtomic } from '../../utils/files.ts';
import { findProgram, installAdvice } from '../../utils/installed-programs.ts';
import { fetchPublicly } from '../../utils/public-fetch.ts';
import { runProgram } from '../../utils/run-program.ts';

const YTDLP_VERSION = '2026.08.19';
/**
 * The SHA-256 digests of the release's programs, by name. A downloaded program is run only if its
 * digest is listed here. Update them with each new version.
 */
const DIGESTS: Readonly<Record<string, string>> = {};
const LARGEST = 100 * 1024 ** 2;

function ytdlpBinaryName(platform = process.platform) {
  if (platform === 'win32') return 'yt-dlp.exe';
  return platform === 'darwin' ? 'yt-dlp_macos' : 'yt-dlp';
}

/** The path of yt-dlp: an installed program, or else a downloaded and checked copy. */
export async function resolveYtDlpPath() {
  const name = ytdlpBinaryName();
  const programs = join(homedir(), '.morlavex/bin');
  const folder = join(programs, YTDLP_VERSION);
  const own = join(folder, name);
  const candidates = [
    process.env.YTDLP_PATH,
    join(APPLICATION_FOLDER, 'vendor/yt-dlp', name),
    own,
    // A copy that users have put there themselves.
    join(programs, name),
  ];
  const found = candidates.find((path) => path && existsSync(path)) ?? findProgram('yt-dlp');
  if (found) return found;

  const digest = DIGESTS[name];
  if (!digest) {
    throw missing(`yt-dlp is not installed. ${installAdvice('yt-dlp')}`);
  }
  const release = `https://github.com/yt-dlp/yt-dlp/releases/download/${YTDLP_VERSION}/${name}`;
  const response = await fetchPublicly(release);
  if (!response.ok) throw missing(`Could not download yt-dlp (${response.status}).`);
  const bytes = new Uint8Array(await response.arrayBuffer());
  const isRight = bytes.length <= LARGEST && hash('sha256', bytes) === digest;
  if (!isRight) throw missing('The downloaded yt-dlp failed verification, so it was not used.');
  mkdirSync(folder, { recursive: true });
  writeFileAtomic(own, bytes);
  chmodSync(own, 0o755);
  return own;
}

/** The first version that sends cookies only to the site that they belong to. */
const FIRST_CAREFUL_VERSION = '2023.07.06';

/** Whether the program may be given cookies. */
export async function isCarefulWithCookies(program: string) {
  const options = { label: 'yt-dlp', timeoutMs: 30_000 };
  const version = await runProgram(program, ['--ignore-config', '--version'], options).catch(
    () => '',
  );
  return /^\d{4}\.\d\d\.\d\d/.test(version) && version >= FIRST_CAREFUL_VERSION;
}

const missing = (message: string) =>
  new Failure(message, { code: 'YTDLP_MISSING', statusCode: 500 });
