import type { ChildProcess } from 'node:child_process';
import { createInterface } from 'node:readline';
import type { Readable } from 'node:stream';
import { messageOf } from '../shared/failure.ts';
import { fieldsOf } from '../shared/fields.ts';

const MAX_RESTARTS = 5;
/**
 * After running for this long a process counts as stable, and its restarts are counted from zero
 * again.
 */
const STEADY_AFTER_MS = 60_000;
const END_PATIENCE_MS = 10_000;

interface SupervisedProcess<Ready> {
  /** The name of the process in the log. */
  name: string;
  spawn(): ChildProcess;
  /** Resolves once the new process can be used. */
  becomeReady(child: ChildProcess): Promise<Ready>;
  /** Whether the process can still be used. Its pipe may show its end before "exit" is reported. */
  isUsable?(ready: Ready): boolean;
  /** Called with each message that the process wants the user to read. */
  onNotice?(text: string): void;
}

/** Keeps one process running: it starts when it is first needed, and again after a crash. */
export function createSupervisor<Ready>({
  name,
  spawn,
  becomeReady,
  isUsable = () => true,
  onNotice,
}: SupervisedProcess<Ready>) {
  let newest: ChildProcess | undefined;
  let ready: { value: Ready } | undefined;
  let starting: Promise<Ready> | undefined;
  let restarts = 0;
  let restartTimer: NodeJS.Timeout | undefined;
  let isQuitting = false;

  /** Returns what the running process offers, and starts the process when there is none. */
  function ensure(): Promise<Ready> {
    if (starting) return starting;
    if (ready && isUsable(ready.value)) return Promise.resolve(ready.value);
    if (isQuitting) return Promise.reject(new Error('Morlavex is closing.'));
    starting = start().finally(() => {
      starting = undefined;
    });
    return starting;
  }

  async function start() {
    const child = spawn();
    let readyAt: number | undefined;
    newest = child;
    const forget = () => {
      // A newer process may already have taken the place of the one that ends here.
      if (newest !== child) return;
      newest = undefined;
      ready = undefined;
    };
    // A program that could not be started sends "error" but never "exit".
    child.once('error', () => {
      if (child.pid === undefined) forget();
    });
    child.once('exit', (code) => {
      forget();
      if (readyAt === undefined || isQuitting) return;
      if (performance.now() - readyAt >= STEADY_AFTER_MS) restarts = 0;
      console.warn(`[${name}] exited unexpectedly (code ${code ?? 'unknown'}), scheduling restart`);
      scheduleRestart();
    });
    child.stderr?.setEncoding('utf8').on('data', (text: string) => {
      console.error(`[${name}] stderr:`, text.trim());
    });
    child.on('message', (message) => {
      const { notice } = fieldsOf(message);
      if (typeof notice === 'string') onNotice?.(notice);
    });
    const value = await becomeReady(child);
    readyAt = performance.now();
    if (newest === child) ready = { value };
    else scheduleRestart();
    return value;
  }

  function scheduleRestart() {
    if (isQuitting || restartTimer || restarts >= MAX_RESTARTS) return;
    restarts += 1;
    restartTimer = setTimeout(
      () => {
        restartTimer = undefined;
        ensure().catch((error) => {
          console.error(`[${name}] restart failed:`, messageOf(error));
          scheduleRestart();
        });
      },
      Math.min(5000, 500 * restarts),
    );
  }

  return {
    ensure,

    /**
     * Resolves when the process has ended. `askToEnd` may ask it to end more gently than a signal
     * does.
     */
    stop(askToEnd: (child: ChildProcess) => unknown = (child) => child.kill()) {
      isQuitting = true;
      clearTimeout(restartTimer);
      const child = newest;
      if (!child) return Promise.resolve();
      const ended = new Promise<void>((done) => child.once('exit', () => done()));
      const impatience = setTimeout(() => child.kill('SIGKILL'), END_PATIENCE_MS);
      askToEnd(child);
      return ended.finally(() => clearTimeout(impatience));
    },
  };
}

export function onLine(stream: Readable | null, listener: (line: string) => void) {
  if (stream) createInterface({ input: stream }).on('line', listener);
}
