import { spawn } from 'cross-spawn';

const LAST_WORDS = 500;
/** Of a crafted film, a program could tell more than any text can hold. */
const LONGEST_OUTPUT = 100 * 1024 ** 2;

interface Options {
  /** What the program is doing, for the message of a failure. */
  label: string;
  notStarted?: string;
  /** Words the end of a program that did not succeed, from its last words and how it ended. */
  wordFailure?(said: string, code: number | string | null): string;
  /** The program is ended after this time. */
  timeoutMs?: number;
  /** Ends the program. The run fails with the signal's reason once nothing of it is left. */
  signal?: AbortSignal;
}

/**
 * Runs a program to its end, or to that of this process, without a command shell, and tells what it
 * printed. A failure tells what the program said last.
 */
export function runProgram(
  program: string,
  args: string[],
  {
    label,
    notStarted = `${label} failed to start`,
    wordFailure = (said, code) => `${label} failed with code ${code}${said && `: ${said}`}`,
    timeoutMs: timeout,
    signal: stop,
  }: Options,
) {
  return new Promise<string>((succeed, fail) => {
    stop?.throwIfAborted();
    const child = spawn(program, args, {
      stdio: ['ignore', 'pipe', 'pipe'],
      windowsHide: true,
      timeout,
      killSignal: 'SIGKILL',
    });
    const end = () => child.kill('SIGKILL');
    child.once('close', doAtEnd(end));
    stop?.addEventListener('abort', end);
    let printed = '';
    let said = '';
    child.stdout?.setEncoding('utf8').on('data', (text: string) => {
      printed += text;
      if (printed.length > LONGEST_OUTPUT) end();
    });
    child.stderr?.setEncoding('utf8').on('data', (text: string) => {
      said = (said + text).slice(-LAST_WORDS);
    });
    child.once('error', (cause) => fail(new Error(`${notStarted}: ${cause.message}`, { cause })));
    child.once('close', (code, signal) => {
      stop?.removeEventListener('abort', end);
      if (stop?.aborted) fail(stop.reason);
      else if (code === 0) succeed(printed);
      else fail(new Error(wordFailure(said, code ?? signal)));
    });
  });
}

const lastSteps = new Set<() => unknown>();
let isWatching = false;

/** Done when this process ends, the newest first. Answers how to take it back. */
export function doAtEnd(step: () => unknown) {
  lastSteps.add(step);
  watchForEnd();
  return () => {
    lastSteps.delete(step);
  };
}

/** By themselves, these signals end a process without a word to its listeners. */
const SIGNALS = { SIGINT: 130, SIGTERM: 143 };

function watchForEnd() {
  if (isWatching) return;
  isWatching = true;
  process.once('exit', () => {
    for (const step of [...lastSteps].reverse()) step();
  });
  for (const [signal, code] of Object.entries(SIGNALS)) {
    process.once(signal, () => process.exit(code));
  }
}
