import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import type { Envelope } from '../../shared/envelope.ts';

interface ShellOptions {
  /** The folder with the library and the configuration. */
  userDataFolder: string;
  environment: NodeJS.ProcessEnv;
  /** The address of a backend to use instead of starting one. */
  backendUrl?: string;
  /** Called with everything that the shell and its backend write. */
  onOutput?: (text: string) => void;
}

/** Runs the shell in a separate process, which tests can kill and start again. */
export class Shell {
  readonly #process: ChildProcess;
  readonly #answers = new Map<number, (envelope: Envelope<unknown> | undefined) => void>();
  #asked = 0;
  /** The pids of the newest backend and message process. */
  readonly #children = new Map<string, number>();

  constructor({ userDataFolder, environment, backendUrl, onOutput }: ShellOptions) {
    const program = join(import.meta.dirname, 'shell-process.ts');
    const place = backendUrl ? [userDataFolder, backendUrl] : [userDataFolder];
    this.#process = spawn(process.execPath, [program, ...place], {
      stdio: ['pipe', 'pipe', 'pipe'],
      env: { ...environment, MORLAVEX_BACKEND_RUNTIME: process.execPath },
    });
    this.#process.stdin!.on('error', () => {});
    this.#process.stderr!.setEncoding('utf8').on('data', (text) => onOutput?.(text));
    let unfinished = '';
    this.#process.stdout!.setEncoding('utf8').on('data', (text) => {
      onOutput?.(text);
      const lines = `${unfinished}${text}`.split('\n');
      // The last line can be incomplete.
      unfinished = lines.pop() ?? '';
      for (const line of lines) this.#receive(line);
    });
    this.#process.once('close', () => {
      for (const answer of this.#answers.values()) answer(undefined);
    });
  }

  #receive(line: string) {
    const [id, answer] = JSON.parse(line);
    if (typeof id === 'string') this.#children.set(id, answer);
    else this.#answers.get(id)?.(answer);
    this.#answers.delete(id);
  }

  get isAlive() {
    return this.#process.exitCode === null && this.#process.signalCode === null;
  }

  /** Sends a request. Undefined if a process ended before it answered. */
  ask(name: string, payload: object): Promise<Envelope<unknown> | undefined> {
    if (!this.isAlive) return Promise.resolve(undefined);
    const id = ++this.#asked;
    this.#process.stdin!.write(`${JSON.stringify([id, name, payload])}\n`);
    return new Promise((answer) => this.#answers.set(id, answer));
  }

  /** Closes the shell as a person does, after the requests that were sent before. */
  async close() {
    const ended = once(this.#process, 'close');
    this.#process.stdin!.end();
    await ended;
  }

  async kill() {
    if (!this.isAlive) return;
    const ended = once(this.#process, 'close');
    this.#process.kill('SIGKILL');
    await ended;
  }

  /** Kills one of the shell's processes. Returns false if it isn't running. */
  killChild(name: 'backend' | 'messages') {
    const pid = this.#children.get(name);
    this.#children.delete(name);
    try {
      return pid !== undefined && process.kill(pid, 'SIGKILL');
    } catch {
      return false;
    }
  }
}
