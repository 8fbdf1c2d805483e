/*
 * Plays complete runs against scripted models and compares the events, transcripts and requests
 * that result. `play` hands out the replies in order and records the requests, and since a run
 * continues after `askAssistant` has returned, `until` polls for the status that a test needs.
 * Where a run waits for tool results, the test itself takes the part of the window and submits
 * them.
 */
import { expect, test, vi } from 'vitest';
import type { AgentToolCall, AgentToolResult } from '../../../shared/agent/run.ts';
import {
  type Assistant,
  type AssistantOptions,
  askAssistant,
  type Reply,
  startAssistant,
  tokenOf,
} from '../../testing/assistant.ts';
import type { ModelRequest } from '../model-parts.ts';

/**
 * The first request of a run can force this tool, as the first test shows, so many scripts open
 * with this reply.
 */
const loadSkill: Reply = { calls: [{ id: 'skill', name: 'loadSkill' }] };
/**
 * The id defaults to the name of the tool. A script that calls one tool twice has to give
 * different ids, because results are matched by id and the second would pass for a duplicate.
 */
const calling = (name: string, id = name): Reply => ({ calls: [{ id, name }] });

/** A model that gives the listed replies in turn, and stores the requests it received. */
function play(replies: (Reply | Promise<Reply>)[], options: Partial<AssistantOptions> = {}) {
  const asked: ModelRequest[] = [];
  const assistant = startAssistant({
    reply(request) {
      asked.push(request);
      // Takes the reply out of the given array, which is why the table test passes a copy. When
      // the script is used up, a plain text lets the run come to an end.
      return replies.shift() ?? { text: 'Nothing is left to say.' };
    },
    ...options,
  });
  return { ...assistant, asked };
}

const until = ({ runs }: Assistant, runId: string, status: string) =>
  expect.poll(() => runs.getRun(runId)!.status).toBe(status);
const typesOf = ({ runs }: Assistant, runId: string) =>
  runs.getRun(runId)!.events.map(({ type }) => type);

/**
 * The cast allows results without call id and tool name; the id is passed to
 * `submitNewAgentToolResult` separately.
 */
const result = (fields: Partial<AgentToolResult> = {}) =>
  ({ ok: true, ...fields }) as AgentToolResult;
const failed = (error: string) => result({ ok: false, error });

test('reads a skill, has the window place a node, and tells of it', async () => {
  const assistant = play([
    loadSkill,
    { text: 'Let me see. ', calls: [{ id: 'place', name: 'createNodes' }] },
    { reasoning: 'Done', text: 'Your boat is there.' },
  ]);
  const { runId, status } = await askAssistant(assistant);
  expect(status).toBe('queued');
  await until(assistant, runId, 'waiting_for_tool_results');
  const placed = result({ createdNodeIds: { boat: 'n1' }, nodes: [] });
  const answer = assistant.submitNewAgentToolResult(runId, 'place', placed);
  // This was the only open call, so its answer sets the run going again at once.
  expect(answer).toEqual({ ok: true, status: 'running' });
  await until(assistant, runId, 'completed');

  // The three events that open a step. In the first step 'generation_owner' comes between the
  // first and the second of them, hence `step[0]` and `step.slice(1)` below.
  const step = ['model_request_started', 'model_stream_transport_started', 'model_stream_started'];
  // The skill is read on the server, so its result follows the call directly. Only the call for
  // the window brings 'awaiting_tool_results'.
  expect(typesOf(assistant, runId)).toEqual([
    'run_started',
    step[0],
    'generation_owner',
    ...step.slice(1),
    'tool_call',
    'tool_result',
    ...step,
    'assistant_delta',
    'tool_call',
    'awaiting_tool_results',
    'tool_result',
    ...step,
    'reasoning_delta',
    'assistant_delta',
    'run_completed',
  ]);
  const { transcript, workflowAgentState } = assistant.runs.getRun(runId)!;
  const said = ['Draw a paper boat', 'Your boat is there.'];
  // The person sees the words of both steps in one message. The space at the end of 'Let me see. '
  // is trimmed before the blank line is added.
  const shown = [said[0], `Let me see.\n\n${said[1]}`];
  expect(transcript.map(({ content }) => content)).toEqual(shown);
  expect(workflowAgentState.evidence.createdNodeIds).toEqual({ boat: 'n1' });

  const [first, second, third] = assistant.asked;
  expect(first).toMatchObject({ forcedTool: 'loadSkill' });
  expect(Object.keys(first!.tools!)).toEqual(['loadSkill']);
  expect(second).not.toHaveProperty('forcedTool');
  const output = { value: { ok: true, createdNodeIds: { boat: 'n1' } } };
  // The calls of two separate steps stand together in one assistant message, followed by one tool
  // message with the results in the same order. What the model said beside its call is not among
  // them.
  expect(third!.messages).toMatchObject([
    { role: 'user', content: 'Draw a paper boat' },
    { role: 'assistant', content: [{ toolCallId: 'skill' }, { toolCallId: 'place' }] },
    { role: 'tool', content: [{}, { output }] },
  ]);

  const next = await askAssistant(assistant, 'And a second one');
  await until(assistant, next.runId, 'completed');
  const contents = assistant.asked.at(-1)!.messages.map(({ content }) => content);
  // A later turn gets only the question and the final answer of the earlier one, without 'Let me
  // see.' and without the tool calls.
  expect(contents).toEqual([...said, 'And a second one']);
});

test.each([
  {
    what: 'a call that the person declined',
    replies: [loadSkill, calling('deleteNodes')],
    answers: [failed('User rejected this tool call')],
    ends: { status: 'completed', said: 'Okay, I did not run deleteNodes.' },
  },
  {
    what: 'a failure without a word from the model',
    replies: [loadSkill, calling('createNodes'), {}],
    answers: [failed('No such node.')],
    ends: { status: 'failed', said: 'I hit a tool error: No such node.', error: 'No such node.' },
  },
  {
    what: 'a failure that was made good',
    replies: [loadSkill, calling('createNodes', 'a'), calling('createNodes', 'b'), {}],
    answers: [failed('No such node'), result({ createdNodeIds: { boat: 'n1' } })],
    ends: { status: 'completed', said: 'Done. created boat=n1.' },
  },
  {
    what: 'no word at all',
    replies: [{}],
    answers: [],
    ends: { status: 'failed', error: 'The model returned no response or tool call.' },
  },
  {
    what: 'steps without end, and not a word when no tool is left',
    replies: Array.from({ length: 50 }, (_, step) => calling('read_image', `look-${step}`)),
    answers: [],
    ends: {
      status: 'failed',
      error: 'The agent reached the 12-step tool continuation limit.',
      steps: 41,
    },
  },
  {
    what: 'a node that was made and never generated',
    message: 'Generate a picture of a paper boat',
    replies: [loadSkill, calling('createNodes'), { text: 'There.' }, { text: 'No model fits.' }],
    answers: [result({ appliedNodeControls: [{ nodeId: 'n1', type: 'Image' }] })],
    ends: { status: 'completed', said: 'There.\n\nNo model fits.', steps: 4 },
  },
  {
    what: 'a call spelled out instead of made',
    replies: [{ text: 'I start. <tool_call> {"name": "createNodes"}' }],
    answers: [],
    ends: { status: 'completed', said: 'I start. ' },
  },
])('after $what', async ({ message, replies, answers, ends }) => {
  const assistant = play([...replies]);
  const { runId } = await askAssistant(assistant, message);
  // The record is fetched once and read again after each step, so the test relies on the run
  // changing this same object.
  const run = assistant.runs.getRun(runId)!;
  for (const answer of answers) {
    // Each answer has to wait for its own pause. Submitting the last open result sets the status
    // to 'running' at once, so the next round cannot mistake the old pause for a new one.
    await until(assistant, runId, 'waiting_for_tool_results');
    const [toolCallId] = run.pendingToolCalls.keys();
    assistant.submitNewAgentToolResult(runId, toolCallId!, answer);
  }
  await until(assistant, runId, ends.status);
  // Without a count of its own, a case must use up its script exactly. The declined call ends
  // after two requests, so its closing sentence comes without asking the model a third time. In
  // the endless case, 41 of the 50 replies are used.
  const steps = ends.steps ?? replies.length;
  expect(assistant.asked).toHaveLength(steps);
  const last = run.events.at(-1)!;
  if (ends.error) expect(last).toMatchObject({ type: 'run_error', error: ends.error });
  else expect(last.type).toBe('run_completed');
  // Text from several steps is one entry, so 'There.' and the answer to the reminder appear
  // together, separated by a blank line.
  const said = run.transcript.findLast(({ role }) => role === 'assistant')?.content;
  expect(said).toBe(ends.said);
});

test('a model that does whatever it is reminded of generates its picture once', async () => {
  const script = [loadSkill, calling('createNodes'), { text: 'There.' }];
  const assistant = startAssistant({
    // Recognises the reminder by the last message alone. If it were still sent after the order,
    // this model would order again, each time under a new id, and the run would never complete.
    reply({ messages }) {
      const isReminded = String(messages.at(-1)?.content).includes('Call queueNodes');
      return isReminded
        ? calling('queueNodes', `order-${messages.length}`)
        : (script.shift() ?? { text: 'Here it is.' });
    },
  });
  const { runId } = await askAssistant(assistant, 'Generate a picture of a paper boat');
  const run = assistant.runs.getRun(runId)!;
  const called: string[] = [];
  // Answers one call at a time until the order has been answered. The model's replies are the
  // skill, the node, 'There.', then the order once it is reminded, and at last 'Here it is.'.
  while (called.at(-1) !== 'queueNodes') {
    await until(assistant, runId, 'waiting_for_tool_results');
    const [{ toolCallId, toolName }] = [...run.pendingToolCalls.values()] as [AgentToolCall];
    called.push(toolName);
    // The order gets the same node controls in its result as the creation. They must not count as
    // a new change, since only calls that create or update nodes do.
    const made = result({ appliedNodeControls: [{ nodeId: 'n1', type: 'Image' }] });
    assistant.submitNewAgentToolResult(runId, toolCallId, made);
  }
  await until(assistant, runId, 'completed');
  expect(called).toEqual(['createNodes', 'queueNodes']);
  expect(run.transcript.at(-1)?.content).toContain('Here it is.');
});

test('a run with many changes ends with the model’s last word, for which looking has left room', async () => {
  // Odd steps look and change something, even steps only look. A change needs an answer from the
  // window, while looking is done on the server.
  const step = (number: number): Reply => ({
    calls: [
      ...calling('read_image', `look-${number}`).calls!,
      ...(number % 2 ? calling('updateNodes', `change-${number}`).calls! : []),
    ],
  });
  const asked: ModelRequest[] = [];
  const assistant = startAssistant({
    reply(request) {
      asked.push(request);
      // `asked` already holds the current request, so the first step has the number 1.
      return request.mustSpeak ? { text: 'Two shots are missing.' } : step(asked.length);
    },
  });
  const { runId } = await askAssistant(assistant);
  const run = assistant.runs.getRun(runId)!;
  // The twelve changes fall on the requests 1, 3, 5 and so on up to 23.
  for (let change = 0; change < 12; change += 1) {
    await until(assistant, runId, 'waiting_for_tool_results');
    const [toolCallId] = run.pendingToolCalls.keys();
    assistant.submitNewAgentToolResult(runId, toolCallId!, result());
  }
  await until(assistant, runId, 'completed');
  expect(run.transcript.at(-1)?.content).toBe('Two shots are missing.');
  // Twelve requests with a change, eleven that only look in between, and one for the last word.
  expect(asked).toHaveLength(24);
  expect(asked.at(-1)!.messages.at(-1)!.content).toContain('no tool can be called');
});

test('says to the person and to the model what was too much of it', async () => {
  const assistant = play([loadSkill, { text: 'I see.' }]);
  // Both amounts are above the limits: 40 of 50 nodes and 12 of 15 attachments are kept.
  const nodes = Array.from({ length: 50 }, (_, id) => ({ id: `n${id}`, type: 'Text' }));
  const { runId } = await assistant.startNewAgentRun({
    workflowId: 'boat',
    chatId: 'chat',
    message: 'Look',
    attachments: Array.from({ length: 15 }, () => ({ name: 'a.md', kind: 'project-document' })),
    canvasContext: { nodes } as never,
    idToken: tokenOf('ada'),
  });
  await until(assistant, runId, 'completed');
  const [started] = assistant.runs.getRun(runId)!.events;
  const said = ['first 12 of 15 attachments', '40 of 50 nodes'];
  // The start event carries the sentences for the person, exactly two and in this order.
  expect(started).toMatchObject({ leftOut: said.map((words) => expect.stringContaining(words)) });
  const told = JSON.stringify(assistant.asked.at(-1));
  // The model must be told the same, and also how many nodes it does not see: 50 - 40 = 10.
  for (const words of [...said, '10 more nodes']) expect(told).toContain(words);
});

test('takes each result once, and only those that it waits for', async () => {
  const two = { calls: [...calling('createNodes', 'a').calls!, ...calling('deleteNodes').calls!] };
  const assistant = play([loadSkill, two]);
  const { runId } = await askAssistant(assistant);
  await until(assistant, runId, 'waiting_for_tool_results');
  const submit = (toolCallId: string, id = runId) =>
    assistant.submitNewAgentToolResult(id, toolCallId, result());
  const foreign = { ok: false, error: 'Run is not waiting for this tool result' };
  // An id that the run never called is refused, whereas 'skill' below counts as a duplicate
  // because the server has already stored its result.
  expect(submit('other')).toEqual(foreign);
  expect(submit('skill')).toMatchObject({ duplicate: true });
  expect(submit('a', 'other')).toEqual({ ok: false, error: 'Run not found' });
  // The other call of the same step is still open, so the run goes on waiting until 'deleteNodes'
  // is answered too.
  expect(submit('a')).toEqual({ ok: true, status: 'waiting_for_tool_results' });
  expect(submit('a')).toMatchObject({ ok: true, duplicate: true });
  expect(submit('deleteNodes')).toEqual({ ok: true, status: 'running' });
  await until(assistant, runId, 'completed');
  expect(assistant.cancelNewAgentRun(runId)).toEqual({ ok: false, error: 'Run is completed' });
});

test('a stopped run stops at once, whatever it waits for', async () => {
  const stopped = vi.fn();
  const assistant = play([loadSkill, calling('read_image')], {
    async executeServerNewAgentTool({ modelOptions }, { toolCallId, toolName }) {
      if (toolName === 'loadSkill') return { ok: true, toolCallId, toolName };
      // The tool below never finishes by itself, so the signal is the only way for it to learn
      // that the run was stopped.
      modelOptions!.signal!.addEventListener('abort', stopped);
      return new Promise(() => {});
    },
  });
  const { runId } = await askAssistant(assistant);
  await expect.poll(() => typesOf(assistant, runId).at(-1)).toBe('tool_call');
  expect(assistant.cancelNewAgentRun(runId)).toEqual({ ok: true, status: 'cancelled' });
  // Needs no polling, because an abort signal calls its listeners before `abort` returns.
  expect(stopped).toHaveBeenCalled();

  // The reply sends its text and then neither continues nor ends, so the run is deleted in the
  // middle of an answer.
  const talking = play([{ text: 'Once upon a time', isStuck: true }]);
  const tale = await askAssistant(talking);
  await expect.poll(() => typesOf(talking, tale.runId).at(-1)).toBe('assistant_delta');
  // Taken before the deletion, since afterwards the store no longer returns the run.
  const run = talking.runs.getRun(tale.runId)!;
  expect(talking.deleteRuns({ conversationId: 'chat' })).toEqual({ ok: true, deleted: 1 });
  expect(run.transcript.at(-1)?.content).toBe('Once upon a time');
  expect(talking.asked[0]!.signal!.aborted).toBe(true);
  expect(talking.runs.getRun(tale.runId)).toBeUndefined();
  // Saving the interrupted answer must not leave a message behind in the deleted conversation.
  expect(talking.newAgentChatRepository.listNewAgentChatMessages('chat')).toEqual([]);
});

test.each([
  {
    limits: { firstEventMs: 40, idleMs: 0 },
    // Never answers, so not even a first event arrives within the 40 ms.
    reply: () => new Promise<never>(() => {}),
    ends: ['model_first_event_timeout', 'run_error'],
  },
  {
    limits: { firstEventMs: 0, idleMs: 150 },
    // The first words do arrive, which shows that a `firstEventMs` of 0 is not an immediate
    // timeout. The silence after them is what ends the run.
    reply: (): Reply => ({ text: 'Well', isStuck: true }),
    ends: ['assistant_delta', 'model_stream_idle_timeout', 'run_error'],
  },
])('gives up a model that keeps silent: $ends', async ({ limits, reply, ends }) => {
  const assistant = startAssistant({ limits, reply });
  const { runId } = await askAssistant(assistant);
  await until(assistant, runId, 'failed');
  // Compares only the last events, as many as the case lists, and ignores how the step began.
  expect(typesOf(assistant, runId).slice(-ends.length)).toEqual(ends);
});

test('a night may pass before the person answers', async () => {
  const tokens: (string | undefined)[] = [];
  const [evening, morning] = [tokenOf('ada', 1000), tokenOf('ada', 2000)];
  // Belongs to somebody else at first. The run must not take over this sign-in, although it is the
  // one held when the run starts.
  let held = tokenOf('grace', 3000);
  const assistant = play([loadSkill, calling('createNodes')], {
    services: {
      // Reads the variable at each call, so the assignment further down changes what the waiting
      // run is given.
      heldSignIn: () => ({ idToken: held }),
      requireAgentDataConsent: async (signIn) => {
        tokens.push(signIn?.idToken);
        return { accepted: true };
      },
    },
  });
  const { runId } = await askAssistant(assistant, 'Draw a boat', evening);
  await until(assistant, runId, 'waiting_for_tool_results');
  held = morning;
  assistant.submitNewAgentToolResult(runId, 'createNodes', result());
  await until(assistant, runId, 'completed');
  // Consent is checked with the evening token as long as no newer one of the same user is held.
  // After the answer, the check uses the morning token, and the token of 'grace' never appears.
  expect(tokens).toEqual([evening, evening, evening, morning]);
});
