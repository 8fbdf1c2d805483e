/*
 * Drives a whole assistant on a fake clock, with a fake backend and canvas. A test speaks with
 * say, plays the backend's events with tell, and then reads the store, the calls that the canvas
 * has executed and the requests that were posted. Entries in refusals make coming requests fail,
 * and entries in runs are the saved runs that can be opened. Opening a second assistant on the
 * same storage plays a restart, so what the two share is what was stored.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type AgentRun, type NewRunEvent, RUN_WAS_INTERRUPTED } from '../../../shared/agent/run.ts';
import { createFakeStorage } from '../../queue/testing.ts';
import { openAssistant, toolCall } from './testing.ts';
import { turnAfterFailure } from './turn-after-failure.ts';

let opened: ReturnType<typeof openAssistant>;
beforeEach(() => {
  // The fake clock must be in place before the assistant is made, so that what it schedules at its
  // start runs on it, too.
  vi.useFakeTimers();
  opened = openAssistant();
});
afterEach(() => vi.useRealTimers());

/**
 * Two seconds are enough for the first three tries of a request, but not for the later ones. Tests
 * that wait for those advance the clock further themselves.
 */
const settle = () => vi.advanceTimersByTimeAsync(2000);
const state = () => opened.assistant.store.getState();

async function say(text: string) {
  await opened.assistant.sendAgentMessage({ text, attachments: [] });
  await settle();
}

test('a turn changes the canvas once, answers, and ends', async () => {
  await say(' A paper boat ');
  const { body } = opened.posted('/runs')[0]!;
  expect(body).toMatchObject({
    workflowId: 'film',
    workflowTitle: 'Film',
    message: 'A paper boat',
    idToken: 'token',
    chatId: state().conversationId,
    modelOptions: { toolPermissionMode: 'request' },
  });
  // The fixed id makes the two copies below one event. The text that follows them shows that a
  // repeated event is skipped without holding up the stream.
  const call = { ...toolCall('c1', 'createNodes'), eventId: 'same' };
  // After a reconnect, the stream may repeat events.
  opened.tell(call, call, { type: 'assistant_delta', delta: 'A boat ' });
  opened.tell({ type: 'assistant_delta', delta: 'it is.' });
  await settle();
  expect(opened.executed).toEqual(['c1']);
  const [result] = opened.posted('/run-1/tool-results');
  expect(result?.body).toMatchObject({
    toolCallId: 'c1',
    result: { createdNodeIds: { boat: 'boat' } },
  });
  expect(JSON.stringify(result)).not.toContain('huge');
  // The spaces around the sent text are gone, while those inside the deltas stay: "A boat " and
  // "it is." arrive separately and become one message.
  expect(state().messages.map(({ text }) => text)).toEqual(['A paper boat', 'A boat it is.']);
  opened.tell({ type: 'run_completed', status: 'completed' });
  expect(state()).toMatchObject({ isRunning: false, run: undefined });
  expect(opened.streamPath()).toBeUndefined();
});

test('what is said after a step stands below it, also when the conversation is opened again', async () => {
  const talk: NewRunEvent[] = [
    { type: 'assistant_delta', delta: 'I read first.' },
    { type: 'model_request_started', model: {} as never, reasoning: '' },
    { type: 'assistant_delta', delta: 'I place it.' },
    toolCall('c1', 'createNodes'),
    {
      type: 'tool_result',
      toolCallId: 'c1',
      toolName: 'createNodes',
      result: { ok: true, toolCallId: 'c1', toolName: 'createNodes' },
    },
    { type: 'model_request_started', model: {} as never, reasoning: '' },
    { type: 'assistant_delta', delta: 'It is ' },
    { type: 'assistant_delta', delta: 'there.' },
  ];
  // Messages and tool cards are two lists in the store, but share one numbering in order. Sorting
  // both by it gives what the person sees from top to bottom.
  const shown = () =>
    [...state().messages, ...state().toolCards]
      .sort((one, other) => one.order - other.order)
      .map((item) => ('toolCall' in item ? item.toolCall.toolName : item.text));
  // A new model request without a tool call in between continues the message after a blank line.
  // After the call a new message begins, and its two deltas are joined as they are, because no
  // request separates them.
  const inOrder = ['A boat', 'I read first.\n\nI place it.', 'createNodes', 'It is there.'];
  await say('A boat');
  opened.tell(...talk.map((event) => ({ ...event, runId: 'run-1' })));
  expect(shown()).toEqual(inOrder);

  // The same events now come from a saved run instead of the stream. The transcript has just the
  // person's words, so the assistant's texts and the card must be rebuilt from the events. The
  // call already has its result and isn't pending, so it isn't made again.
  const events = talk.map((event, i) => ({ ...event, eventId: `e${i}`, runId: 'run-1' }));
  const transcript = [{ role: 'user', content: 'A boat', timestamp: '' }];
  const more = { status: 'running', pendingToolCallIds: [], events, transcript };
  opened.runs.set('run-1', { ...savedRun(), ...more } as AgentRun);
  await opened.assistant.openSavedConversation(savedRun());
  expect(shown()).toEqual(inOrder);
});

test('deleting and generating wait for the person, other calls go on meanwhile', async () => {
  await say('Clean up');
  opened.tell(toolCall('delete', 'deleteNodes'), toolCall('queue', 'queueNodes'));
  opened.tell(toolCall('create', 'createNodes'));
  await settle();
  // The creation was told last and still runs first: the two open questions don't block the calls
  // behind them.
  expect(opened.executed).toEqual(['create']);
  // With an input that the call doesn't name.
  expect(state().tasks).toContainEqual(expect.objectContaining({ text: 'Generate 2 nodes' }));
  const [deletion, queueing] = state().toolCards;
  await opened.assistant.rejectToolCall(deletion!.toolCall);
  void opened.assistant.runCanvasToolCall(queueing!.toolCall);
  await settle();
  expect(opened.executed).toEqual(['create', 'queue']);
  // A rejection is posted as an ordinary tool result with ok false, so the run gets an answer to
  // this call as well.
  const answers = opened.posted('/tool-results').map(({ body }) => body);
  expect(answers).toContainEqual(
    expect.objectContaining({
      toolCallId: 'delete',
      result: expect.objectContaining({ ok: false, error: 'User rejected this tool call' }),
    }),
  );
});

test('a question outlasts its window, and no permission that is given elsewhere answers it', async () => {
  const storage = createFakeStorage();
  opened = openAssistant({ storage });
  await say('Clean up');
  opened.tell(toolCall('c1', 'deleteNodes'));
  await settle();
  // The card of this run is in approval, so leaveProject neither stops the run nor reports a
  // stopped one.
  expect(opened.assistant.leaveProject()).toBe(false);
  await settle();
  expect(opened.posted('/run-1/cancel')).toEqual([]);

  opened = openAssistant({ storage });
  opened.assistant.store.setState({ toolPermissionMode: 'auto' });
  opened.runs.set('run-1', savedRun('deleteNodes'));
  // The nodes have changed since the question was asked: boat is at 9 now and was at 0 then. The
  // question must come back with the 0 from storage, not with this newer state.
  const later = {
    hasEffect: true,
    isRepeated: false,
    asked: { boat: 9 },
  };
  opened.canvasAccess.reviewCall.mockReturnValue(later);
  await opened.assistant.openActiveConversation();
  await settle();
  expect(opened.executed).toEqual([]);
  const [question] = state().toolCards;
  // As the nodes were when it was asked first.
  expect(question).toMatchObject({ status: 'approval', asked: { boat: 0 } });
  void opened.assistant.runCanvasToolCall(question!.toolCall);
  await settle();
  // The canvas is handed the state that the question was asked about, so the approval covers the 0
  // and not the 9.
  const [, origin] = opened.canvasAccess.executeToolCall.mock.lastCall as unknown[];
  expect(origin).toMatchObject({ runId: 'run-1', asked: { boat: 0 } });
});

test('"Not now" arrives, however long the backend is away', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const storage = createFakeStorage();
  opened = openAssistant({ storage });
  await say('Clean up');
  opened.tell(toolCall('c1', 'queueNodes'));
  // Seven refusals make the eighth post the first to succeed. The error appears while the tries go
  // on, and must be gone once the answer has arrived.
  opened.refusals.push(...Array(7).fill({ path: /tool-results/, status: 503 }));
  void opened.assistant.rejectToolCall(state().toolCards[0]!.toolCall);
  await vi.advanceTimersByTimeAsync(8000);
  expect(state().error).toContain("couldn't continue after skipping");
  await vi.advanceTimersByTimeAsync(8000);
  expect(opened.posted('/tool-results')).toHaveLength(8);
  expect(state()).toMatchObject({ error: undefined, toolCards: [{ status: 'completed' }] });

  opened = openAssistant({ storage });
  await say('Clean up');
  opened.tell(toolCall('c1', 'queueNodes'));
  // These use up the first three tries, so the window closes with the decision still untold. The
  // next window finds the call pending in the saved run, and must post the stored rejection
  // instead of asking again or running it.
  opened.refusals.push(...Array(3).fill({ path: /tool-results/, status: 503 }));
  void opened.assistant.rejectToolCall(state().toolCards.at(-1)!.toolCall);
  await settle();
  opened.assistant.close();
  opened = openAssistant({ storage });
  opened.runs.set('run-1', savedRun('queueNodes'));
  await opened.assistant.openSavedConversation(savedRun());
  await settle();
  expect(opened.executed).toEqual([]);
  expect(opened.posted('/tool-results')[0]?.body).toMatchObject({
    result: { error: 'User rejected this tool call' },
  });
});

test('"Yolo" deletes and generates unasked, but for a document, what was declined and paying twice', async () => {
  opened.assistant.store.setState({ toolPermissionMode: 'auto' });
  await say('Go');
  opened.tell(toolCall('delete', 'deleteNodes'), toolCall('order', 'queueNodes'));
  // The doubt comes with the event itself and outweighs the automatic mode, for orders and for
  // deletions.
  opened.tell({ ...toolCall('declined', 'queueNodes'), doubt: 'declined' });
  opened.tell({ ...toolCall('order for a stranger', 'queueNodes'), doubt: 'document' });
  opened.tell({ ...toolCall('deletion for a stranger', 'deleteNodes'), doubt: 'document' });
  await settle();
  const again = { hasEffect: true, isRepeated: true, asked: { boat: 0 } };
  // This answer serves a single call. The earlier calls have to be settled by now, or one of them
  // would take it in place of "again".
  opened.canvasAccess.reviewCall.mockReturnValueOnce(again);
  opened.tell(toolCall('again', 'queueNodes'));
  await settle();
  expect(opened.executed).toEqual(['delete', 'order']);
  const asked = state().toolCards.filter(({ status }) => status === 'approval');
  expect(asked.map(({ toolCall: { toolCallId } }) => toolCallId)).toEqual([
    'declined',
    'order for a stranger',
    'deletion for a stranger',
    'again',
  ]);
});

test('nobody is asked about a call that would be refused, and it comes back with the reason', async () => {
  await say('Clean up');
  // A call without effect leaves nothing to approve. It goes to the canvas at once, although the
  // mode is to ask, and what the canvas says about it is posted as the result.
  const refused = {
    hasEffect: false,
    isRepeated: false,
    asked: {},
  };
  opened.canvasAccess.reviewCall.mockReturnValueOnce(refused as never);
  opened.tell(toolCall('delete', 'deleteNodes'));
  await settle();
  expect(opened.executed).toEqual(['delete']);
  expect(opened.posted('/tool-results')).toHaveLength(1);
});

test('what the backend has refused is known to the canvas before the orders beside it', async () => {
  await say('Go');
  // This call isn't for the window to execute, and it arrives with its error. The canvas is merely
  // told of its outcome through recallToolCall.
  const refused = { ...toolCall('update', 'updateNodes'), frontendExecuted: false };
  opened.tell({ ...refused, invalid: true, error: 'Not valid.' }, toolCall('order', 'queueNodes'));
  await settle();
  const [call, runId, outcome] = opened.canvasAccess.recallToolCall.mock.lastCall as unknown[];
  expect([call, runId]).toMatchObject([{ toolCallId: 'update' }, 'run-1']);
  expect(outcome).toMatchObject({ ok: false, error: 'Not valid.' });
  const { recallToolCall, reviewCall } = opened.canvasAccess;
  // The invocation order is counted across all mocks, so the numbers of two different mocks can be
  // compared.
  const [recalled, reviewed] = [recallToolCall, reviewCall].map(
    ({ mock }) => mock.invocationCallOrder[0]!,
  );
  expect(recalled).toBeLessThan(reviewed!);
});

test('a stopped run stops at once, however late the backend hears of it', async () => {
  await say('A film');
  opened.tell(toolCall('queue', 'queueNodes'));
  await settle();
  const [question] = state().toolCards;
  // Two failures and a success make the three posts that are expected below.
  opened.refusals.push({ path: /cancel/, status: 500 }, { path: /cancel/, status: 500 });
  opened.assistant.cancelRun();
  // Nothing is awaited between the stop and this check: the store must be cleared before the
  // backend has answered.
  expect(state()).toMatchObject({ isRunning: false, run: undefined, toolCards: [] });
  await settle();
  expect(opened.posted('/run-1/cancel')).toHaveLength(3);
  // Answering an old question changes nothing in the next run.
  await say('Another film');
  // The question is a copy from before the stop. Its card is gone from the store, so approving it
  // late must not reach the canvas.
  void opened.assistant.runCanvasToolCall(question!.toolCall);
  await settle();
  expect(opened.executed).toEqual([]);
});

test('whoever begins anew is still told of the run that was stopped for it', async () => {
  await say('A film');
  opened.assistant.startNewConversation();
  // The id is written after the store has been emptied, so it outlasts the conversation it came
  // from. The next message clears it.
  expect(state()).toMatchObject({ messages: [], run: undefined, stoppedRunId: 'run-1' });
  await say('Another film');
  expect(state().stoppedRunId).toBeUndefined();
});

test('a run whose window closes before the backend hears of its stop is stopped by the next one', async () => {
  const storage = createFakeStorage();
  opened = openAssistant({ storage });
  await say('A film');
  opened.refusals.push(...Array(6).fill({ path: /cancel/, status: 503 }));
  opened.assistant.cancelRun();
  opened.assistant.close();
  await vi.advanceTimersByTimeAsync(60_000);

  // Opening the window is enough: the stored stop is posted without any conversation being opened.
  // Once it is accepted it leaves the storage, so the third window has nothing to post.
  opened = openAssistant({ storage });
  await settle();
  expect(opened.posted('/run-1/cancel')).toHaveLength(1);
  opened = openAssistant({ storage });
  await settle();
  expect(opened.posted('/run-1/cancel')).toEqual([]);
});

test('a turn that is stopped before it began never begins', async () => {
  const sending = opened.assistant.sendAgentMessage({ text: 'A film', attachments: [] });
  opened.assistant.cancelRun();
  await sending;
  await settle();
  expect(state().isRunning).toBe(false);
  // Both outcomes are right: either no run was requested, and there are zero of both, or one was
  // requested and then cancelled, and there is one of each.
  expect(opened.posted('/run-1/cancel').length).toBe(opened.posted('/runs').length);
});

test('a model may number its calls anew in each run', async () => {
  await say('A boat');
  // With its result refused three times, the first call_0 ends without an accepted answer. Were
  // calls told apart by their id alone, the deletion could be taken for that one.
  opened.refusals.push(...[1, 2, 3].map(() => ({ path: /tool-results/, status: 409 })));
  vi.spyOn(console, 'error').mockImplementation(() => {});
  opened.tell(toolCall('call_0', 'createNodes'));
  await settle();
  opened.tell({ type: 'run_completed', status: 'completed' });
  await say('Delete it');
  opened.tell(toolCall('call_0', 'deleteNodes'));
  await settle();
  // The call has the same id as one of the first run, but it is a new question.
  expect(opened.executed).toHaveLength(1);
  expect(state().toolCards).toMatchObject([
    { toolCall: { toolName: 'createNodes' }, status: 'completed' },
    { toolCall: { toolName: 'deleteNodes' }, status: 'approval' },
  ]);
});

test('what ends after its conversation was left is not shown in the next one', async () => {
  await say('A film');
  const { promise: saved, resolve } = Promise.withResolvers<void>();
  // The save stays open until resolve is called. This holds the call between its change on the
  // canvas and its answer, while the conversation is left.
  opened.canvasAccess.saveChange.mockReturnValueOnce(saved);
  opened.tell(toolCall('c1', 'createNodes'));
  await settle();
  opened.assistant.startNewConversation();
  resolve();
  await settle();
  expect(opened.executed).toEqual(['c1']);
  expect(state()).toMatchObject({ toolCards: [], tasks: [], error: undefined });
});

test('no call of a project changes another one', async () => {
  await say('A film');
  // Raising the count of openings is enough to make the run's calls foreign, even though nothing
  // else about the project changes.
  opened.project.openings += 1;
  opened.tell(toolCall('c1', 'createNodes'));
  await settle();
  expect(opened.executed).toEqual([]);
  // No card waits for approval here, so the run is stopped and leaveProject answers true.
  expect(opened.assistant.leaveProject()).toBe(true);
  await settle();
  expect(opened.posted('/run-1/cancel')).toHaveLength(1);
  expect(state().messages).toEqual([]);
});

test('a change that could not be saved is saved and told later, not made again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  await say('A film');
  opened.canvasAccess.saveChange.mockRejectedValueOnce(new Error('full'));
  // Saving is tried twice within the two seconds, and the card shows the reason of the second
  // failure. No result is posted as long as the change isn't saved.
  opened.canvasAccess.saveChange.mockRejectedValueOnce(new Error('The disk is full.'));
  opened.tell(toolCall('c1', 'createNodes'));
  await settle();
  expect(opened.posted('/tool-results')).toEqual([]);
  expect(state().toolCards[0]).toMatchObject({ status: 'error', error: 'The disk is full.' });
  expect(state().error).toBe('The canvas changed, but it could not be saved. Try again.');

  opened.runs.set('run-1', savedRun());
  await opened.assistant.openSavedConversation(savedRun());
  await settle();
  expect(opened.executed).toEqual(['c1']);
  expect(opened.posted('/tool-results')).toHaveLength(1);
  // The newest event of the saved run is e2, so the stream goes on behind it and doesn't repeat
  // the call.
  expect(opened.streamPath()).toContain('afterEventId=e2');
});

test('the next window answers what this one has done and saved, and does it no second time', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const storage = createFakeStorage();
  opened = openAssistant({ storage });
  await say('A film');
  for (let i = 0; i < 3; i += 1) opened.refusals.push({ path: /tool-results/, status: 503 });
  opened.tell(toolCall('c1', 'createNodes'));
  await settle();
  opened.assistant.close();

  opened = openAssistant({ storage });
  opened.runs.set('run-1', savedRun());
  await opened.assistant.openSavedConversation(savedRun());
  await settle();
  // The count belongs to the new window, which has a canvas of its own. It posts the stored
  // result, with the ids of the nodes that the first window created.
  expect(opened.executed).toEqual([]);
  const { result } = opened.posted('/tool-results')[0]!.body;
  expect(result).toMatchObject({ ok: true, createdNodeIds: { boat: 'boat' } });
});

test('a conversation that is opened while its run hears of a change does not make it again', async () => {
  await say('A film');
  opened.runs.set('run-1', savedRun());
  const { promise: saved, resolve } = Promise.withResolvers<void>();
  opened.canvasAccess.saveChange.mockReturnValueOnce(saved);
  opened.tell(toolCall('c1', 'createNodes'));
  await settle();
  // The saved run still lists c1 as pending, so opening it hands over the call a second time while
  // the first is being saved. The two must end in one change and one answer.
  await opened.assistant.openSavedConversation(savedRun());
  resolve();
  await settle();
  expect(opened.executed).toEqual(['c1']);
  expect(opened.posted('/tool-results')).toHaveLength(1);
});

test('an answer that could not be given is given as soon as that is possible', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  await say('A film');
  opened.canvasAccess.saveChange.mockRejectedValueOnce(new Error('full'));
  opened.canvasAccess.saveChange.mockRejectedValueOnce(new Error('full'));
  for (let i = 0; i < 3; i += 1) opened.refusals.push({ path: /tool-results/, status: 503 });
  opened.tell(toolCall('c1', 'createNodes'));
  // Nobody opens the conversation again here, the assistant tries by itself. The third save
  // succeeds, then three posts are refused and the fourth is accepted.
  await vi.advanceTimersByTimeAsync(15_000);
  expect(opened.executed).toEqual(['c1']);
  expect(opened.posted('/tool-results')).toHaveLength(4);
  expect(state().toolCards[0]).toMatchObject({ status: 'completed' });
  expect(state().error).toBeUndefined();
});

test('a conversation that was opened too late is not shown', async () => {
  opened.runs.set('run-1', savedRun());
  const opening = opened.assistant.openSavedConversation(savedRun());
  opened.assistant.startNewConversation();
  await opening;
  expect(state().messages).toEqual([]);
  expect(opened.executed).toEqual([]);
  // The person has begun anew in this project, so no older conversation may open by itself,
  // although the open one is empty.
  await opened.assistant.openNewestConversation();
  expect(state().messages).toEqual([]);
});

test('what is said after a conversation was chosen belongs to it, however long it takes to open', async () => {
  const old: AgentRun = { ...savedRun(), runId: 'old', status: 'completed' };
  opened.runs.set('old', old);
  const opening = opened.assistant.openSavedConversation(old);
  expect(state().isOpening).toBe(true);
  // Waiting here makes the next message part of the chosen conversation. The test below leaves
  // this out, and there the message wins over the opening.
  await opened.assistant.untilOpened();
  await say('A boat');
  await opening;
  expect(state().isOpening).toBe(false);
  // The old run has no assistant text among its events, so an empty message stands between the two
  // of the person.
  expect(state().messages.map(({ text }) => text)).toEqual(['A film', '', 'A boat']);
  expect(opened.posted('/runs')[0]?.body).toMatchObject({ chatId: 'chat' });
});

test('what is said while an older conversation opens is not replaced by it', async () => {
  const old: AgentRun = { ...savedRun(), runId: 'old', status: 'completed' };
  opened.runs.set('old', old);
  const opening = opened.assistant.openSavedConversation(old);
  await say('A boat');
  await opening;
  expect(state().messages.map(({ text }) => text)).toEqual(['A boat']);
  expect(state().run?.runId).toBe('run-1');
});

test('a refused result is posted three times, and then said', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  await say('A film');
  for (let i = 0; i < 3; i += 1) opened.refusals.push({ path: /tool-results/, status: 409 });
  opened.tell(toolCall('c1', 'createNodes'));
  await settle();
  expect(opened.posted('/tool-results')).toHaveLength(3);
  expect(state().error).toContain("couldn't continue the run");
});

test('words that need an agreement wait for it, and go out once', async () => {
  opened.environment.hasAgreed.mockReturnValueOnce(false);
  await say('A film');
  expect(opened.posted('/runs')).toEqual([]);
  expect(state().unsentTurn?.text).toBe('A film');
  // Now the window considers the agreement given, but the backend asks for it. The pattern ends at
  // "runs", so it matches the start of a run and not the requests about one.
  opened.refusals.push({ path: /runs$/, status: 403, code: 'AGENT_DATA_CONSENT_REQUIRED' });
  await opened.assistant.sendUnsentTurn();
  await settle();
  // The refused message is taken out of the conversation and kept as unsent. Otherwise the next
  // try would show it twice.
  expect(state()).toMatchObject({ isRunning: false, messages: [], unsentTurn: { text: 'A film' } });
  await opened.assistant.sendUnsentTurn();
  await settle();
  expect(state().messages).toHaveLength(1);
  expect(state().run?.runId).toBe('run-1');
});

test('whoever opens a conversation whose process was killed reads why it ends in its middle', async () => {
  const end = { type: 'run_error', error: RUN_WAS_INTERRUPTED } as const;
  const stamped = { ...end, eventId: 'e3', runId: 'run-1', createdAt: '' };
  const run = savedRun();
  opened.runs.set('run-1', { ...run, status: 'failed', events: [...run.events, stamped] });
  await opened.assistant.openNewestConversation();
  expect(state()).toMatchObject({ isRunning: false, error: RUN_WAS_INTERRUPTED });
});

test('a failed message is sent again, but not what the assistant has already made', async () => {
  const failure = { type: 'run_error', error: 'The service is busy.' } as const;
  await say('A film');
  const [message] = state().messages;
  opened.tell(failure);
  // Nothing was made before this failure, so the same words can go out again, in place of the
  // failed message.
  expect(turnAfterFailure(state())).toMatchObject({ text: 'A film', replaces: message?.id });
  await opened.assistant.sendAgentMessage(turnAfterFailure(state())!);
  opened.tell(toolCall('c1', 'createNodes'));
  await settle();
  opened.tell(failure);
  // By now nodes were created. Sending "A film" again could create them twice, so the run is asked
  // to go on, and no message is replaced.
  expect(turnAfterFailure(state())).toEqual({ text: 'Go on', attachments: [] });
  // This error has nothing to do with the message.
  opened.assistant.store.setState({ error: 'Failed to delete conversation' });
  expect(turnAfterFailure(state())).toBeUndefined();
});

test('a run that waits for its pictures is taken up again by its account', async () => {
  await say('A film');
  // The run that the backend returns counts, not the one passed in below, which still has the
  // status waiting_for_tool_results.
  opened.runs.set('run-1', { ...savedRun(), status: 'waiting_for_generation' });
  await opened.assistant.openSavedConversation(savedRun());
  await settle();
  expect(opened.posted('/run-1/resume')[0]?.body).toMatchObject({ idToken: 'token' });
});

test('a run that waits for its pictures is resumed as soon as the account can be asked', async () => {
  const getIdToken = vi
    .spyOn(opened.environment, 'getIdToken')
    .mockResolvedValueOnce(null as never);
  opened.refusals.push({ path: /resume$/, status: 503 });
  opened.runs.set('run-1', { ...savedRun(), status: 'waiting_for_generation' });
  await opened.assistant.openSavedConversation(savedRun());
  await vi.advanceTimersByTimeAsync(60_000);
  // The first try gets no token and posts nothing, the second is refused with 503, and the third
  // succeeds. That makes three questions for a token, but two posts.
  expect(getIdToken).toHaveBeenCalledTimes(3);
  expect(opened.posted('/run-1/resume')).toHaveLength(2);

  opened.refusals.push({ path: /resume$/, status: 503 });
  await opened.assistant.openSavedConversation(savedRun());
  await settle();
  opened.assistant.startNewConversation();
  await vi.advanceTimersByTimeAsync(60_000);
  // One more post was refused before the conversation was left. A fourth would mean that the tries
  // go on for a run that is no longer open.
  expect(opened.posted('/run-1/resume')).toHaveLength(3);
});

/**
 * A run that stands still at its one call, c1, which is both its last event and its pending id;
 * the two must agree. The tool's name decides what opening it does: createNodes runs at once,
 * deleteNodes and queueNodes ask. The id is that of the run which say starts, so a test can save
 * and reopen the live run.
 */
const savedRun = (toolName = 'createNodes'): AgentRun => ({
  runId: 'run-1',
  conversationId: 'chat',
  workflowId: 'film',
  workflowTitle: 'Film',
  status: 'waiting_for_tool_results',
  message: 'A film',
  createdAt: '2026-12-30T10:00:00.000Z',
  updatedAt: '2026-12-30T10:00:01.000Z',
  model: { modelName: 'xiaomi/mimo-v2.5' } as never,
  events: [
    { type: 'run_started', model: {} as never, eventId: 'e1', runId: 'run-1', createdAt: '' },
    { ...toolCall('c1', toolName), eventId: 'e2', runId: 'run-1', createdAt: '' },
  ],
  transcript: [{ role: 'user', content: 'A film', timestamp: '2026-12-30T10:00:00.000Z' }],
  conversationHistory: [],
  pendingToolCallIds: ['c1'],
});
