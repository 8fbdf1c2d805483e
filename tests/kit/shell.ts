import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import type { Envelope } from '../../shared/envelope.ts';

interface ShellOptions {
  /** Holds the library and the configuration. */
  userDataFolder: string;
  environment: NodeJS.ProcessEnv;
  /** Takes the place of the shell's own backend. */
  backendUrl?: string;
  /** Hears everything that the shell and its backend write. */
  onOutput?: (text: string) => void;
}

/** The shell in a process of its own, which may be killed and started again. */
export class Shell {
  readonly #process: ChildProcess;
  readonly #answers = new Map<number, (envelope: Envelope<unknown> | undefined) => void>();
  #asked = 0;
  /** The newest of each kind. */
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
      // A killed shell may leave half of an answer.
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

  /** Nothing when a process ended before it answered. */
  ask(name: string, payload: object): Promise<Envelope<unknown> | undefined> {
    if (!this.isAlive) return Promise.resolve(undefined);
    const id = ++this.#asked;
    this.#process.stdin!.write(`${JSON.stringify([id, name, payload])}\n`);
    return new Promise((answer) => this.#answers.set(id, answer));
  }

  async kill() {
    if (!this.isAlive) return;
    const ended = once(this.#process, 'close');
    this.#process.kill('SIGKILL');
    await ended;
  }

  /** False when there is none at the moment. */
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
