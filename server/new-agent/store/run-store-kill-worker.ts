/*
 * Drives a run in an endless loop, so that the test can kill the process at any point. Each round
 * appends 200 pieces of an answer, makes and resolves one tool call, and records one queue entry.
 * `writeSync` puts each line out before the code goes on, so no reported line is lost in a buffer.
 */
import { writeSync } from 'node:fs';
import { setImmediate } from 'node:timers/promises';
import { openAgentStores } from './agent-stores.ts';
import { callOf, newRun, resultOf } from './testing.ts';

/** Works on a run until the process is killed, and prints each event. */
const [library = '', first] = process.argv.slice(2);
const { runs, states, bus } = openAgentStores(library, {});
/**
 * After a kill, the next process continues the same run.
 */
const run = runs.activeRuns()[0] ?? runs.createRunRecord(newRun());
runs.updateRunStatus(run, 'running');
bus.subscribeToRunEvents(run.runId, (event) => {
  const { type, eventId } = event;
  writeSync(1, `${JSON.stringify([type, 'toolCallId' in event ? event.toolCallId : eventId])}\n`);
  states.recordReplayCursor(run.workflowId, run.runId, eventId);
});

for (let count = Number(first); ; count += 1) {
  for (let piece = 0; piece < 200; piece += 1) {
    runs.appendRunEvent(run, { type: 'assistant_delta', delta: `${piece} ` });
    // Gives timers a turn, so delayed writes can also happen between the pieces.
    if (piece % 10 === 0) await setImmediate();
  }
  const id = `call-${count}`;
  runs.addPendingToolCall(run, callOf(id));
  runs.appendRunEvent(run, { type: 'tool_call', ...callOf(id) });
  runs.resolvePendingToolCall(run, id, resultOf(id));
  runs.appendRunEvent(run, { type: 'tool_result', ...resultOf(id), result: resultOf(id) });
  states.recordQueueLedgerEntry(run.workflowId, { runId: id, queuedNodeIds: ['boat'] });
  writeSync(1, `${JSON.stringify(['queued', id])}\n`);
}
