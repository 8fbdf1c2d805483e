import { type ChildProcess, spawn } from 'node:child_process';
import { readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { Failure } from '../../../shared/failure.ts';
import { installAdvice } from '../../utils/installed-programs.ts';
import { runAtExit } from '../../utils/run-program.ts';

export const MAX_DOWNLOAD_BYTES = 100 * 1024 ** 2;
const LOOK_EVERY_MS = 500;
const LAST_LINES = 8;
const LONGEST_OUTPUT = 64 * 1024 ** 2;

interface Run {
  program: string;
  args: readonly string[];
  env: NodeJS.ProcessEnv;
  folder: string;
  timeoutMs: number;
  signal: AbortSignal;
  onLine?(line: string): void;
  /** Makes the error message from the program's last output. */
  wordFailure(details: string): string;
}

export const cancelled = () =>
  new Failure('Download cancelled.', { code: 'LINK_CANCELLED', statusCode: 499 });

export const tooLarge = (message = 'This download is larger than Morlavex can import.') =>
  new Failure(message, { code: 'LINK_TOO_LARGE', statusCode: 413 });

export const isTooLarge = (error: unknown) => (error as Failure).code === 'LINK_TOO_LARGE';

/**
 * The error of a failed download. `details` contains the program's last output, the message is for
 * people.
 */
export class DownloadFailure extends Failure {
  readonly details: string;
  constructor(message: string, details: string) {
    super(message, { code: 'YTDLP_FAILED', statusCode: 422 });
    this.details = details;
  }
}

/**
 * Runs yt-dlp. If it is cancelled or takes too long, it is killed with all programs it has started.
 */
export function runYtDlp(run: Run) {
  const { program, args, env, folder, timeoutMs, signal, onLine, wordFailure } = run;
  return new Promise<string>((succeed, fail) => {
    if (signal.aborted) return fail(cancelled());
    const child = spawn(program, args, {
      env,
      cwd: folder,
      stdio: ['ignore', 'pipe', 'pipe'],
      windowsHide: true,
      // In a process group of its own, so that FFmpeg and others can be killed with it.
      detached: process.platform !== 'win32',
    });
    let ending: Failure | undefined;
    const end = (reason: Failure) => {
      ending ??= reason;
      killGroup(child);
    };
    const cancel = () => end(cancelled());
    signal.addEventListener('abort', cancel);
    const deadline = setTimeout(
      () => end(new Failure('The download timed out.', { code: 'LINK_TIMEOUT', statusCode: 504 })),
      timeoutMs,
    );
    // yt-dlp can't limit the size of a stream, so the files are checked here.
    const watch = setInterval(() => {
      if (largestIn(folder) > MAX_DOWNLOAD_BYTES) end(tooLarge());
    }, LOOK_EVERY_MS);
    const forget = runAtExit(() => killGroup(child));

    const texts = { stdout: '', stderr: '' };
    for (const name of ['stdout', 'stderr'] as const) {
      let rest = '';
      child[name].setEncoding('utf8').on('data', (text: string) => {
        if (texts[name].length < LONGEST_OUTPUT) texts[name] += text;
        if (!onLine) return;
        const lines = (rest + text).split(/[\r\n]+/);
        rest = lines.pop() ?? '';
        for (const line of lines) onLine(line);
      });
    }
    const settle = () => {
      clearTimeout(deadline);
      clearInterval(watch);
      signal.removeEventListener('abort', cancel);
      forget();
    };
    child.once('error', (cause) => {
      settle();
      const message = `yt-dlp could not be started. Install it again. ${installAdvice('yt-dlp')}`;
      fail(new Failure(message, { code: 'YTDLP_MISSING', statusCode: 500, cause }));
    });
    child.once('close', (code) => {
      settle();
      if (ending) return fail(ending);
      if (code === 0) return succeed(texts.stdout);
      const said = (texts.stderr.trim() || texts.stdout.trim()).split('\n');
      const details = said.slice(-LAST_LINES).join(' ').trim();
      fail(new DownloadFailure(wordFailure(details), details));
    });
  });
}

function killGroup(child: ChildProcess) {
  if (!child.pid) return;
  if (process.platform === 'win32') {
    const args = ['/PID', `${child.pid}`, '/T', '/F'];
    return void spawn('taskkill', args, { windowsHide: true }).on('error', () => child.kill());
  }
  try {
    process.kill(-child.pid, 'SIGKILL');
  } catch {
    // The process has already ended.
  }
}

function largestIn(folder: string) {
  try {
    const sizes = readdirSync(folder).map(
      (name) => statSync(join(folder, name), { throwIfNoEntry: false })?.size ?? 0,
    );
    return Math.max(0, ...sizes);
  } catch {
    // The folder is gone, which makes the program fail by itself.
    return 0;
  }
}
