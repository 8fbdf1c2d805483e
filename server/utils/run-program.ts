import { spawn } from 'cross-spawn';

const LAST_WORDS = 500;
/**
 * The limit for a program's output. A manipulated video can make a program print more than a string
 * can hold.
 */
const LONGEST_OUTPUT = 100 * 1024 ** 2;

interface Options {
  /** What the program does, for error messages. */
  label: string;
  notStarted?: string;
  /** The program is killed after this time. */
  timeoutMs?: number;
  /**
   * Kills the program when aborted. The run fails with the signal's reason once the program has
   * ended.
   */
  signal?: AbortSignal;
}

/**
 * Runs a program without a command shell and returns its output. The program is killed when this
 * process ends. The error message of a failed program contains the last lines it wrote.
 */
export function runProgram(
  program: string,
  args: string[],
  { label, notStarted = `${label} failed to start`, timeoutMs: timeout, signal: stop }: Options,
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
    child.once('close', runAtExit(end));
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
      else fail(new Error(`${label} failed with code ${code ?? signal}${said && `: ${said}`}`));
    });
  });
}

const lastSteps = new Set<() => unknown>();
let isWatching = false;

/**
 * Runs a function when this process ends. The latest one runs first. Returns a function that
 * cancels it.
 */
export function runAtExit(step: () => unknown) {
  lastSteps.add(step);
  watchForEnd();
  return () => {
    lastSteps.delete(step);
  };
}

/**
 * The signals that would end the process without its "exit" event, with their exit codes. SIGHUP comes when
 * its terminal is closed.
 */
const SIGNALS = { SIGHUP: 129, SIGINT: 130, SIGTERM: 143 };

function watchForEnd() {
  if (isWatching) return;
  isWatching = true;
  process.once('exit', () => {
    for (const step of [...lastSteps].reverse()) step();
  });
  for (const [signal, code] of Object.entries(SIGNALS)) {
    // A closed terminal sends its signal twice: the second one must not break off the steps above.
    process.on(signal, () => process.exit(code));
  }
}
