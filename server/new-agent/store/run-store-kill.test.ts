/*
 * Kills the worker several times on the same library and compares what it printed with what a
 * newly opened store finds. `told` grows across the rounds, so a later kill must not lose what an
 * earlier round reported either.
 */
import { globSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { runUntilKilled } from '../../testing/kill.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { openAgentStores } from './agent-stores.ts';

/** Set `MORLAVEX_KILL_ROUNDS=1000` for a long run of this test. */
const rounds = Number(process.env.MORLAVEX_KILL_ROUNDS) || 5;
const worker = fileURLToPath(new URL('./run-store-kill-worker.ts', import.meta.url));

const idsOf = (told: [type: string, id: string][], wanted: string) =>
  told.flatMap(([type, id]) => (type === wanted ? id : []));

test('killed at any moment, a run has lost nothing that anybody was told, but the last words', {
  timeout: 180_000 + rounds * 10_000,
}, async () => {
  const library = temporaryFolder('morlavex-run-kill');
  const told: [type: string, id: string][] = [];
  for (let round = 1; round <= rounds; round += 1) {
    // Round 1 counts its calls from 1000 and round 2 from 2000, which keeps their ids apart.
    const lines = await runUntilKilled(worker, [library, String(round * 1000)]);
    const latest = lines.map((line): [type: string, id: string] => JSON.parse(line));
    const lastResult = latest.findLastIndex(([type]) => type === 'tool_result');
    // Pieces of an answer are written late, but a tool result writes everything before it. Of
    // piece, result, piece, only the last may be lost. Without any result, `lastResult` is -1 and
    // no piece is expected.
    const safe = latest.filter(([type], index) => type !== 'assistant_delta' || index < lastResult);
    told.push(...safe);

    const { runs, states } = openAgentStores(library, {});
    const [run] = runs.activeRuns();
    const { queueLedger } = states.getWorkflowAgentState('boat');
    // Queue entries aren't events of the run, so they get the same shape here to pass through the
    // same checks. `groupBy` has no key for a type that didn't occur, hence the empty list below.
    const found = {
      ...Object.groupBy(run!.events, ({ type }) => type),
      queued: queueLedger.runs.map(({ runId }) => ({ toolCallId: runId })),
    };
    for (const type of ['assistant_delta', 'tool_call', 'tool_result', 'queued'] as const) {
      const ids = (found[type] ?? []).map((entry) =>
        'toolCallId' in entry ? entry.toolCallId : entry.eventId,
      );
      const wanted = new Set(idsOf(told, type));
      // All reported events are there, in their order and without duplicates. A few more may have
      // been stored than reported.
      expect(
        ids.filter((id) => wanted.has(id)),
        type,
      ).toEqual([...wanted]);
      expect(new Set(ids).size, type).toBe(ids.length);
    }
  }
  openAgentStores(library, {}).begin();
  expect(globSync('**/*.{corrupt-*,tmp}', { cwd: library })).toEqual([]);
});
