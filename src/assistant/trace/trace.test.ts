/*
 * Checks how the recorded events of an agent run turn into what the chat shows: progress lines,
 * tool cards, reasoning text, messages and a title. The helpers at the top build events and runs
 * with just the fields a test cares about. Events then take one of two routes: replayRunEvents
 * gets a whole run at once, while followProgress folds a single event into the lines that came
 * before it. Both routes have to end in the same lines, because one serves a run that is still
 * going and the other a stored one.
 */
import { expect, test } from 'vitest';
import type { AgentRun, AgentRunEvent, NewRunEvent } from '../../../shared/agent/run.ts';
import { buildConversationMessages, getSavedConversationTitle } from './messages.ts';
import { followProgress, type ProgressTask, withPresentState } from './progress.ts';
import { replayRunEvents } from './replay.ts';
import { isGenerationApprovalCard, upsertToolCard } from './tool-cards.ts';

/**
 * Ids come from the position in the list, so two separate lists both start at e0. The event is
 * spread last, so its own fields win over these defaults.
 */
const events = (...given: NewRunEvent[]) =>
  given.map((event, i) => ({
    eventId: `e${i}`,
    runId: 'r',
    createdAt: '',
    ...event,
  })) as AgentRunEvent[];

/**
 * A completed run without events, unless the given fields override that. The status stays
 * 'completed' even in tests whose events stop halfway, so those tests depend on the events and not
 * on the status.
 */
const run = (fields: Partial<AgentRun> = {}): AgentRun => ({
  runId: 'r',
  conversationId: 'c',
  workflowId: 'w',
  workflowTitle: 'W',
  status: 'completed',
  createdAt: '2026-12-30T10:00:00Z',
  updatedAt: '2026-12-30T10:01:00Z',
  message: 'Hello',
  model: {} as never,
  events: [],
  transcript: [],
  conversationHistory: [],
  pendingToolCallIds: [],
  ...fields,
});

/**
 * The start line doesn't show this model name as it is: the tests expect 'Run started with Free'.
 */
const started = { type: 'run_started', model: { modelName: 'xiaomi/mimo-v2.5' } } as NewRunEvent;
/**
 * The extra fields come last, so a test can mark a call as invalid and give it an error.
 */
const call = (toolCallId: string, toolName: string, input: object, more = {}) =>
  ({
    type: 'tool_call',
    toolCallId,
    toolName,
    input,
    frontendExecuted: true,
    ...more,
  }) as NewRunEvent;
/**
 * The fields follow ok: true, so a result succeeds by default and { ok: false, error } turns it
 * into a failure.
 */
const result = (toolCallId: string, toolName: string, fields: object) =>
  ({
    type: 'tool_result',
    toolCallId,
    toolName,
    result: { ok: true, toolCallId, toolName, ...fields },
  }) as NewRunEvent;

const ended = { type: 'run_completed', status: 'completed' } as const;

test('a short run replays to three lines', () => {
  const { tasks, toolCards } = replayRunEvents(run({ events: events(started, ended) }));
  expect(tasks.map(({ id, text, status }) => [id, text, status])).toEqual([
    ['start', 'Run started with Free', 'completed'],
    ['model', 'Canvas unchanged', 'skipped'],
    ['response', 'Done', 'completed'],
  ]);
  // Only tool calls make cards, and this run has none.
  expect(toolCards).toEqual([]);
});

const failed = { ok: false, error: 'No such node' };
// A row holds its name, the events between start and end, and the lines expected from them. A
// canvas change counts only with a successful result that really did something: reading pictures,
// or queueing with an empty queuedNodeIds, leaves 'Canvas unchanged'. After any failure the
// response line says 'Response written' instead of 'Done'.
test.each([
  ['a change', [result('1', 'createNodes', {})], ['Canvas work complete', 'Done']],
  ['a mere claim', [], ['– Canvas unchanged', 'Done']],
  [
    'a change that failed',
    [result('1', 'queueNodes', failed)],
    ['– Canvas unchanged', 'Response written'],
  ],
  [
    'a change and one that failed',
    [result('1', 'createNodes', {}), result('2', 'connectNodes', failed)],
    ['× Some steps failed', 'Response written'],
  ],
  ['a look at pictures', [result('1', 'readImageNodes', {})], ['– Canvas unchanged', 'Done']],
  [
    'an order for nothing',
    [result('1', 'queueNodes', { queuedNodeIds: [] })],
    ['– Canvas unchanged', 'Done'],
  ],
  [
    'a generation that failed',
    [
      result('1', 'queueNodes', { queuedNodeIds: ['boat'] }),
      { type: 'generation_observed', status: 'failed', detail: 'It failed' } as NewRunEvent,
    ],
    ['× Some steps failed', '× It failed', 'Response written'],
  ],
])('after %s, ticks stand only for what has happened', (_, done, told) => {
  const all = events(started, ...done, ended);
  // The live route starts with no lines and takes the events one at a time. Its outcome is
  // compared with the replay of the same events, so a rule added to only one route fails here.
  const live = all.reduce(followProgress, []);
  const { tasks } = replayRunEvents(run({ events: all }));
  const marks: Partial<Record<ProgressTask['status'], string>> = { skipped: '– ', error: '× ' };
  for (const lines of [live, tasks]) {
    // The start line is the same in each row, and the tools line is left out of the comparison.
    // The mark in front makes the status part of the text: a skipped 'Canvas unchanged' becomes '–
    // Canvas unchanged'.
    const seen = lines
      .filter(({ id }) => id !== 'start' && id !== 'tools')
      .map(({ status, text }) => (marks[status] ?? '') + text);
    // Both sides are sorted, so this test says nothing about the order of the lines. toSorted
    // copies, which keeps the row of the table as it was written.
    expect(seen.sort()).toEqual(told.toSorted());
  }
});

test('each step thinks in a paragraph of its own', () => {
  const thought = (id: string, delta: string): NewRunEvent[] => [
    { type: 'reasoning_start', id },
    { type: 'reasoning_delta', id, delta },
    { type: 'reasoning_end', id },
  ];
  // Both thoughts have the id '1', so the blank line between them can't depend on the id changing.
  // A new reasoning_start has to be enough.
  const thoughts = events(...thought('1', 'A boat.'), ...thought('1', 'It rains.'));
  expect(replayRunEvents(run({ events: thoughts })).reasoningText).toBe('A boat.\n\nIt rains.');
});

test('how the assistant finds its way leaves no trace', () => {
  const replay = replayRunEvents(
    run({
      events: events(
        call('1', 'loadSkill', { skillId: 'skill-index' }),
        result('1', 'loadSkill', { loadedSkill: { id: 'skill-index' } }),
      ),
    }),
  );
  expect(replay).toMatchObject({ tasks: [], toolCards: [] });
  // The live route is checked with results alone, without their calls: loadSkill adds no line,
  // createNodes does.
  const [read, changed] = events(result('1', 'loadSkill', {}), result('2', 'createNodes', {}));
  expect(followProgress([], read!)).toEqual([]);
  expect(followProgress([], changed!)).toMatchObject([{ text: 'Canvas updated' }]);
});

test('cards tell what became of each call, under the names that the nodes have by then', () => {
  // Four calls with four fates. The rejected deletion counts as completed and shows no error,
  // since the user's no is an answer and not a fault. The invalid call never gets a result, so its
  // error comes from the call itself. The last call is pending because the run lists its id in
  // pendingToolCallIds.
  const { toolCards } = replayRunEvents(
    run({
      pendingToolCallIds: ['queue'],
      events: events(
        call('make', 'createNodes', {
          nodes: [{ clientRef: 'boat', type: 'Image', prompt: 'A paper boat in the rain' }],
        }),
        result('make', 'createNodes', { createdNodeIds: { boat: 'node-1' } }),
        call('drop', 'deleteNodes', { targets: [{ nodeId: 'node-1' }] }),
        result('drop', 'deleteNodes', { ok: false, error: 'User rejected this tool call' }),
        call('bad', 'updateNodes', {}, { invalid: true, error: 'no such field' }),
        call('queue', 'queueNodes', { targets: [{ clientRef: 'boat' }] }),
      ),
    }),
  );
  const shown = toolCards.map(({ toolCall, status, error }) => [
    toolCall.toolCallId,
    status,
    error,
  ]);
  expect(shown).toEqual([
    ['make', 'completed', undefined],
    ['drop', 'completed', undefined],
    ['bad', 'error', 'no such field'],
    ['queue', 'pending', undefined],
  ]);
  // The queue call knows the node only as 'boat', while the result of 'make' ties that name to
  // 'node-1'. Both keys must lead to the same label, which comes from the prompt: 'A paper boat in
  // the rain' loses its article and gets a capital.
  const labels = toolCards.at(-1)!.nodeLabels;
  expect(labels.get('boat')?.label).toBe('Paper boat in the rain');
  expect(labels.get('node-1')?.label).toBe('Paper boat in the rain');
  expect(toolCards.some(isGenerationApprovalCard)).toBe(false);
});

test('a generation that has failed is named at the end, unless a later one has made it', () => {
  // The toolCallId is merely the status here and matches none of the queued calls, so an outcome
  // can be tied to its order only through the node ids in jobs.
  const settled = (status: string, ...jobs: [nodeId: string, status: string][]) =>
    ({
      type: 'generation_observed',
      toolCallId: status,
      status,
      jobs: jobs.map(([nodeId, ended]) => ({ nodeId, status: ended })),
    }) as unknown as NewRunEvent;
  const queued = (id: string) => [
    call(id, 'queueNodes', { targets: [{ nodeId: 'boat' }] }),
    result(id, 'queueNodes', { queuedNodeIds: ['boat'] }),
  ];
  const ended = { type: 'run_completed', status: 'completed' } as const;
  // Gives the final text of the 'model' line, or undefined if the run has no such line.
  const endOf = (...given: NewRunEvent[]) =>
    replayRunEvents(run({ events: events(started, ...given, ended) })).tasks.find(
      ({ id }) => id === 'model',
    )?.text;
  const failed = [...queued('a'), settled('failed', ['boat', 'failed'])];
  const other = [...queued('b'), settled('succeeded', ['rain', 'succeeded'])];
  const again = [...queued('c'), settled('succeeded', ['boat', 'succeeded'])];
  // The success of 'rain' doesn't make up for the failure of 'boat'. Only the third order, which
  // succeeds for 'boat' itself, clears it.
  expect(endOf(...failed, ...other)).toBe('Some steps failed');
  expect(endOf(...failed, ...other, ...again)).toBe('Canvas work complete');
});

test('while the assistant waits for what it has ordered, it writes nothing', () => {
  const [words, wait] = events(
    { type: 'assistant_delta', delta: 'Your boat is on its way.' } as NewRunEvent,
    { type: 'awaiting_generation' } as NewRunEvent,
  );
  // Waiting for a generation closes the response line, so that only the generation line is still
  // running.
  expect([words!, wait!].reduce(followProgress, [])).toMatchObject([
    { id: 'response', status: 'completed' },
    { id: 'generation', status: 'running' },
  ]);
});

test('a failure ends whatever was under way', () => {
  const lines: ProgressTask[] = [
    { id: 'response', text: 'Writing response', status: 'running' },
    { id: 'generation', text: 'Waiting', status: 'running' },
    { id: 'tools', text: 'Canvas updated', status: 'completed' },
  ];
  const [failure] = events({ type: 'run_error', error: 'Too many requests' });
  // Finished lines stay as they are and move ahead of those that were running. The response line
  // takes the error as its text, the generation line keeps its own, and a 'model' line with the
  // error comes last.
  expect(followProgress(lines, failure!)).toEqual([
    { id: 'tools', text: 'Canvas updated', status: 'completed' },
    { id: 'response', text: 'Too many requests', status: 'error' },
    { id: 'generation', text: 'Waiting', status: 'error' },
    { id: 'model', text: 'Too many requests', status: 'error' },
  ]);
});

test('nothing goes on in a run that was stopped', () => {
  const told = events(
    started,
    call('queue', 'queueNodes', { targets: [{ clientRef: 'boat' }] }),
    { type: 'awaiting_tool_results', pendingToolCallIds: ['queue'] },
    { type: 'run_cancelled' },
  );
  // The run's own pendingToolCallIds is empty. Although an event named the call as pending, the
  // cancellation after it turns the card to 'stopped' and the open line to 'error'.
  const { tasks, toolCards } = replayRunEvents(run({ events: told }));
  expect(tasks.map(({ text, status }) => [text, status])).toEqual([
    ['Run started with Free', 'completed'],
    ['Applying canvas changes', 'error'],
    ['Run cancelled', 'error'],
  ]);
  expect(toolCards).toMatchObject([{ status: 'stopped' }]);
});

test('the last line always tells whether the assistant works, asks or has ended', () => {
  const told = events(
    started,
    { type: 'model_request_started' } as NewRunEvent,
    { type: 'model_stream_started' } as NewRunEvent,
    call('a', 'createNodes', {}),
    { type: 'awaiting_tool_results', pendingToolCallIds: ['a'] },
    result('a', 'createNodes', {}),
    { type: 'awaiting_generation' } as NewRunEvent,
  );
  let lines: readonly ProgressTask[] = [];
  // Reads lines at the time of the call, so it follows the reassignments below.
  const lastLine = (state: { isRunning: boolean; isAsking: boolean }) =>
    withPresentState(lines, state).at(-1);
  // The check runs after each event, because the gaps between steps, such as the one after a tool
  // result, also need a running last line. While the assistant asks, no line may be running.
  for (const event of told) {
    lines = followProgress(lines, event);
    expect(lastLine({ isRunning: true, isAsking: false })?.status).toBe('running');
    const asking = withPresentState(lines, { isRunning: true, isAsking: true });
    expect(asking.at(-1)?.text).toBe('Waiting for your answer');
    expect(asking.filter(({ status }) => status === 'running')).toEqual([]);
  }
  // Once the run is over, the line of its ending must stay last, with no present state added
  // behind it.
  lines = events({ type: 'run_cancelled' }).reduce(followProgress, lines);
  expect(lastLine({ isRunning: false, isAsking: false })?.text).toBe('Run cancelled');
});

test('a conversation of several turns comes back in its order, each answer with its trace', () => {
  const said = (role: 'user' | 'assistant', content: string) => ({ role, content, timestamp: '' });
  const first = run({
    transcript: [said('user', 'One'), said('assistant', '1')],
    events: events(started),
  });
  // Its history repeats 'One' from the first run, which must not show up as a second message.
  const second = run({
    runId: 's',
    createdAt: '2026-12-30T11:00:00Z',
    events: events(started),
    conversationHistory: [{ role: 'user', content: 'One' }],
    transcript: [said('user', 'Two')],
  });
  // The runs come newest first and the first one twice, yet its messages must appear once and
  // ahead of the later ones.
  const messages = buildConversationMessages([second, first, first]);
  expect(messages.map(({ text, order, trace }) => [text, order, Boolean(trace)])).toEqual([
    ['One', 0, false],
    ['1', 1, true],
    ['Two', 2, false],
    // Steps without any text.
    ['', 3, true],
  ]);
  expect(buildConversationMessages([second, first], 's')).toHaveLength(3);
});

test('a conversation is named after the first thing that is known of it', () => {
  // The title wins and is trimmed, then comes the message, and a fixed text stands in when both
  // are missing.
  expect(getSavedConversationTitle(run({ title: ' Boats ' }))).toBe('Boats');
  expect(getSavedConversationTitle(run())).toBe('Hello');
  expect(getSavedConversationTitle(run({ message: '' }))).toBe('Saved conversation');
});

test('a card keeps its place when it changes', () => {
  const toolCall = { toolCallId: '1', toolName: 'createNodes', input: {}, frontendExecuted: true };
  const card = { toolCall, status: 'pending' as const, order: 3, nodeLabels: new Map() };
  const other = { ...card, toolCall: { ...toolCall, toolCallId: '2' } };
  // The third call has the toolCallId of the first card, so it replaces that card in place instead
  // of adding one. All cards share order 3, which therefore can't decide their places.
  const cards = upsertToolCard(upsertToolCard(upsertToolCard([], card), other), {
    ...card,
    status: 'completed',
  });
  expect(cards.map(({ status }) => status)).toEqual(['completed', 'pending']);
});
