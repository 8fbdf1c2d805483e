/*
 * Tests the run store on temporary folders, mostly by comparing it with a second store. `reopen`
 * builds that one on the same folder, so it knows only what has reached the files, as another
 * process would. `beginAnswer` supplies a running run with a few events, whose last pieces are
 * still waiting to be written. Tests of delays use fake timers, which `afterEach` takes back even
 * when a test fails.
 */
import { existsSync, globSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { createAgentEventBus } from '../event-bus.ts';
import { createRunStore } from './run-store.ts';
import { callOf, newRun, resultOf } from './testing.ts';

afterEach(() => {
  vi.useRealTimers();
});

function openStore(folder = temporaryFolder('morlavex-runs')) {
  const bus = createAgentEventBus();
  return { folder, bus, store: createRunStore({ folder, bus }) };
}

const reopen = (folder: string) => openStore(folder).store;

/** A run whose model reasons and then begins to answer. */
function beginAnswer(store = openStore().store) {
  // Leaves seven events: the request and three pairs of pieces. Reasoning and answer alternate, so
  // joining the reasoning later has to reach across the answer's pieces.
  const run = store.createRunRecord(newRun());
  store.updateRunStatus(run, 'running');
  const { model } = run;
  store.appendRunEvent(run, { type: 'model_request_started', model, reasoning: 'high' });
  for (const delta of ['Rain', ' is', ' wet.']) {
    store.appendRunEvent(run, { type: 'reasoning_delta', id: 'r', delta });
    store.appendRunEvent(run, { type: 'assistant_delta', delta });
  }
  return run;
}

test('whoever hears of an event finds it, and what the run waits for, in another process', () => {
  const { folder, bus, store } = openStore();
  const run = store.createRunRecord(newRun());
  store.updateRunStatus(run, 'running');
  const told: string[] = [];
  // The listener runs while `appendRunEvent` is still publishing. It would find too little in the
  // files if the store reported an event before writing it.
  bus.subscribeToRunEvents(run.runId, ({ type }) => {
    told.push(type);
    const found = reopen(folder).getRun(run.runId);
    expect(found?.events).toEqual(run.events);
    expect(found?.pendingToolCalls).toEqual(run.pendingToolCalls);
    expect(found?.toolResults).toEqual(run.toolResults);
  });
  const [call, result] = [callOf('one'), resultOf('one')];
  store.addPendingToolCall(run, call);
  store.appendRunEvent(run, { type: 'tool_call', ...call });
  expect(store.resolvePendingToolCall(run, 'one', result)).toEqual(call);
  // The first result removed the call from the waiting ones, so a second delivery changes nothing.
  expect(store.resolvePendingToolCall(run, 'one', result)).toBeUndefined();
  store.appendRunEvent(run, { type: 'tool_result', ...result, result });
  expect(told).toEqual(['tool_call', 'tool_result']);
});

test('an answer is written twice a second, however fast it comes', () => {
  vi.useFakeTimers();
  const { folder, store } = openStore();
  const run = beginAnswer(store);
  // Lets the pieces from `beginAnswer` reach the log, so `before` counts all seven events.
  vi.advanceTimersByTime(500);
  const seen = () => reopen(folder).getRun(run.runId)?.events.length;
  const before = seen()!;
  for (let piece = 1; piece <= 1000; piece += 1) {
    store.appendRunEvent(run, { type: 'assistant_delta', delta: 'drop ' });
    // The clock moves only after the first piece, so the other 999 arrive at 499 ms. They must not
    // restart the delay: nothing is written yet, and one millisecond later all 1000 are there.
    if (piece === 1) vi.advanceTimersByTime(499);
  }
  expect(seen()).toBe(before);
  vi.advanceTimersByTime(1);
  expect(seen()).toBe(before + 1000);
  // No time passes after this piece, so only `close` can bring it into the file.
  store.appendRunEvent(run, { type: 'assistant_delta', delta: 'last' });
  store.close();
  expect(seen()).toBe(before + 1001);
});

test('a run that has ended stays as it ended, and keeps no pieces', () => {
  const { folder, store } = openStore();
  const run = beginAnswer(store);
  const skipped = 'needless' as const;
  // `summary` and `skipped` are among the fields kept at the end of a run, `images` isn't.
  const result = { ...resultOf('one'), summary: 'made', skipped, images: [] };
  store.appendRunEvent(run, { type: 'tool_result', ...resultOf('one'), result });
  store.updateRunStatus(run, 'completed');
  // Has no effect, because a finished status is final.
  store.updateRunStatus(run, 'running');
  store.close();

  const [found] = reopen(folder).listRuns({ full: true });
  // The run in memory still has all its pieces, while the file has the compact events. Both must
  // look the same to the window, so compacting events a second time must change nothing.
  expect(found).toEqual(store.serializeRun(run, { firstUserMessage: run.message }));
  expect(found).toMatchObject({ status: 'completed' });
  // Eight events become three: the three pieces of the answer are dropped, and the three of the
  // reasoning are joined.
  expect(found?.events).toMatchObject([
    { type: 'model_request_started' },
    { type: 'reasoning_delta', delta: 'Rain is wet.' },
    { type: 'tool_result', result: { summary: 'made', skipped } },
  ]);
  expect(found?.events[2]).not.toHaveProperty('result.images');
});

test('a finished run leaves the memory, and is found again when somebody asks for it', () => {
  vi.useFakeTimers();
  const { store } = openStore();
  const run = beginAnswer(store);
  store.updateRunStatus(run, 'completed');
  vi.advanceTimersByTime(60_000);
  // After one minute the store still holds the same object. Once ten minutes have passed it keeps
  // only the head, so `getRun` reads the file and returns a new object.
  expect(store.getRun(run.runId)).toBe(run);
  vi.advanceTimersByTime(10 * 60_000);
  expect(store.getRun(run.runId)).not.toBe(run);
  const { runId, transcript } = run;
  expect(store.getRun(runId)).toMatchObject({ runId, status: 'completed', transcript });
  // The run is no longer whole in memory, so the title has to be changed in its file.
  store.setConversationTitle('chat', 'Rain');
  expect(store.getRun(runId)?.title).toBe('Rain');
});

test('a finished run keeps no canvas, which is a thousand times as large', () => {
  const { folder, store } = openStore();
  const run = beginAnswer(store);
  store.updateRunStatus(run, 'completed');
  store.close();
  const shown = store.listRuns({ conversationId: 'chat', full: true });
  const file = join(folder, `${run.runId}.json`);
  const text = readFileSync(file, 'utf8');
  expect(text).not.toContain('canvasContext');
  // What comes after the shown part isn't read, since earlier versions kept the canvas there.
  writeFileSync(
    file,
    text.slice(0, text.indexOf('"attachments": [', text.indexOf('"effectiveMessage"'))),
  );
  // The file now breaks off in the middle of its JSON, so parsing it whole would fail. The search
  // for the cut began at `effectiveMessage` because the first transcript entry has an
  // `attachments` list of its own, which must stay readable.
  expect(shown).toMatchObject([{ events: [{}, {}], transcript: [{}] }]);
  expect(reopen(folder).listRuns({ conversationId: 'chat', full: true })).toEqual(shown);
});

test('no file holds a secret, and a damaged or foreign file hides no other run', () => {
  const { folder, store } = openStore();
  // One secret lies at the top and one deeper. `tokencount` only resembles a secret's name and
  // must survive.
  const modelOptions = { idToken: 'hidden', nested: { OPENAI_API_KEY: 'hidden', tokencount: 3 } };
  const { runId } = store.createRunRecord(newRun({ modelOptions }));
  const texts = readdirSync(folder).map((name) => readFileSync(join(folder, name), 'utf8'));
  expect(texts.join()).not.toContain('hidden');
  expect(texts.join()).toContain('tokencount');

  // The first file can't be parsed, the second names an id that would lead out of the folder, and
  // the third repeats a real run under another name. The last two fail because the id must equal
  // the file's name.
  writeFileSync(join(folder, '00000000-0000-4000-8000-000000000000.json'), '{"runId": "cut o');
  writeFileSync(join(folder, 'a.json'), JSON.stringify({ runId: '../../outside' }));
  writeFileSync(join(folder, 'b.json'), JSON.stringify({ runId }));
  expect(reopen(folder).listRuns()).toMatchObject([{ runId }]);
});

test('a deleted run stays deleted, whoever still works on it', () => {
  const { folder, bus, store } = openStore();
  const run = beginAnswer(store);
  const kept = store.createRunRecord(newRun({ conversationId: 'other' }));
  const listener = vi.fn();
  bus.subscribeToRunEvents(run.runId, listener);
  expect(store.deleteRuns({ conversationId: 'chat' })).toEqual({ ok: true, deleted: 1 });
  // The caller still holds the record, but the store no longer knows it. These calls change only
  // that object: they must neither create its files again nor reach the listener.
  store.addPendingToolCall(run, callOf('one'));
  store.appendRunEvent(run, { type: 'run_completed', status: 'completed' });
  store.close();
  expect(listener).not.toHaveBeenCalled();
  expect(globSync('*', { cwd: folder })).toEqual([`${kept.runId}.json`]);
  // An empty filter matches every run, here the one that is left.
  expect(store.deleteRuns().deleted).toBe(1);
  expect(existsSync(join(folder, `${kept.runId}.json`))).toBe(false);
});

test('the runs of a conversation share its title', () => {
  const { folder, store } = openStore();
  store.createRunRecord(newRun({ message: ' First ' }));
  // A title of mere white space counts as none, so nothing is changed.
  expect(store.setConversationTitle('chat', ' \n ')).toBe('');
  // The id is trimmed as well. The two spaces become one, and the resulting 111 characters are cut
  // to 80.
  expect(store.setConversationTitle(' chat ', `Paper  boat ${'x'.repeat(100)}`)).toHaveLength(80);
  store.setConversationTitle('chat', 'Paper \n boat');
  // Created after the title was set, this run takes it over from the first one.
  store.createRunRecord(newRun({ message: 'Second' }));
  store.createRunRecord(newRun({ conversationId: 'other', workflowId: 'sea' }));
  expect(reopen(folder).findConversationTitle('chat')).toBe('Paper boat');
  // The label is the trimmed message of the oldest run, while `message` keeps its spaces. Runs
  // created in the same millisecond stay in the order of their creation, as the sort is stable.
  const labels = { title: 'Paper boat', firstUserMessage: 'First' };
  expect(store.listRuns({ workflowId: 'boat' })).toMatchObject([
    { message: ' First ', ...labels },
    { message: 'Second', ...labels },
  ]);
  expect(store.listRuns({ conversationId: 'other' })[0]).not.toHaveProperty('title');
});
