import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import type { Envelope } from '../shared/page-bridge.ts';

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
  #backend: number | undefined;

  constructor({ userDataFolder, environment, backendUrl, onOutput }: ShellOptions) {
    const program = join(import.meta.dirname, 'shell-process.ts');
    const place = backendUrl ? [userDataFolder, backendUrl] : [userDataFolder];
    this.#process = spawn(process.execPath, [program, ...place], {
      stdio: ['pipe', 'pipe', 'pipe'],
      env: { ...environment, MORLAVEX_BACKEND_RUNTIME: process.execPath },
    });
    this.#process.stdin!.on('error', () => {});
    this.#process.stderr!.setEncoding('utf8').on('data', (text) => onOutput?.(text));
    createInterface({ input: this.#process.stdout! }).on('line', (line) => {
      onOutput?.(line);
      const [id, answer] = JSON.parse(line);
      if (id === 'backend') this.#backend = answer;
      else this.#answers.get(id)?.(answer);
      this.#answers.delete(id);
    });
    this.#process.once('close', () => {
      for (const answer of this.#answers.values()) answer(undefined);
    });
  }

  get isAlive() {
    return this.#process.exitCode === null && this.#process.signalCode === null;
  }

  /** Nothing when the shell ended before it answered. */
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
  killBackend() {
    const pid = this.#backend;
    this.#backend = undefined;
    try {
      return pid !== undefined && process.kill(pid, 'SIGKILL');
    } catch {
      return false;
    }
  }
}
