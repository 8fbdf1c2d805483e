import { globSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { runUntilKilled } from '../server/testing/kill.ts';
import { temporaryFolder } from '../server/testing/temporary-folder.ts';
import { documents } from './kit/library-kill-worker.ts';

/** `MORLAVEX_KILL_ROUNDS=1000 npx vitest run tests/library-kill.test.ts` makes a long run. */
const rounds = Number(process.env.MORLAVEX_KILL_ROUNDS) || 8;
const worker = fileURLToPath(new URL('./kit/library-kill-worker.ts', import.meta.url));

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
    const lines = await runUntilKilled(worker, [this.library, this.name, next]);
    this.kills += 1;
    for (const line of lines) {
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
  timeout: 180_000 + rounds * 10_000,
}, async () => {
  const library = temporaryFolder('morlavex-kill');
  const writers = [new Writer('shell', library), new Writer('backend', library)];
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
});
