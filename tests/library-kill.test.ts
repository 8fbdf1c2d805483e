import { spawn } from 'node:child_process';
import { globSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { documents } from './library-kill-worker.ts';

/** `MORLAVEX_KILL_ROUNDS=1000 npx vitest run tests/library-kill.test.ts` makes a long run. */
const rounds = Number(process.env.MORLAVEX_KILL_ROUNDS) || 8;
const worker = fileURLToPath(new URL('./library-kill-worker.ts', import.meta.url));

/** One of the processes that work on the library, started again after each kill. */
class Writer {
  kills = 0;
  saves = 0;
  /** The last count of each document that the process reported as saved. */
  readonly reported = new Map<string, number>();

  readonly name: string;
  readonly library: string;

  constructor(name: string, library: string) {
    this.name = name;
    this.library = library;
  }

  async saveUntilKilled() {
    const next = String(Math.max(0, ...this.reported.values()) + 1);
    const child = spawn(process.execPath, [worker, this.library, this.name, next], {
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    let output = '';
    child.stdout.setEncoding('utf8').on('data', (text) => {
      output += text;
    });
    const ended = new Promise((done) => child.once('close', (_code, signal) => done(signal)));
    await Promise.race([ended, new Promise((done) => child.stdout.once('data', done))]);
    await setTimeout(Math.random() * 500);
    child.kill('SIGKILL');
    expect(await ended).toBe('SIGKILL');
    this.kills += 1;
    for (const line of output.split('\n').slice(0, -1)) {
      const [document, count] = JSON.parse(line);
      this.reported.set(document, count);
      this.saves += 1;
    }
  }

  async findAllSaves() {
    for (const [document, count] of this.reported) {
      const found = await documents[document]?.saved(this.library, this.name);
      // One more save may have ended, with the process killed before it could report.
      expect(found, `${document} of ${this.name}`).toBeGreaterThanOrEqual(count);
    }
  }
}

test('killed at any moment, two processes lose no save and damage no document', {
  timeout: 30_000 + rounds * 10_000,
}, async () => {
  const library = mkdtempSync(join(tmpdir(), 'morlavex-kill-'));
  const writers = [new Writer('shell', library), new Writer('backend', library)];
  try {
    await Promise.all(
      writers.map(async (writer) => {
        while (writer.kills < rounds) {
          await writer.saveUntilKilled();
          await writer.findAllSaves();
        }
      }),
    );
    for (const writer of writers) await writer.findAllSaves();
    expect(globSync('**/*.corrupt-*', { cwd: library })).toEqual([]);
    const told = writers.map(({ name, kills, saves }) => `${name} ${kills} kills, ${saves} saves`);
    console.log(`${rounds} rounds, ${Object.keys(documents).length} documents: ${told.join('; ')}`);
  } finally {
    rmSync(library, { recursive: true, force: true });
  }
});
