import { setTimeout as pause } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { askAssistant, startAssistant } from '../../testing/assistant.ts';
import { createChatModel } from '../model/chat-model.ts';
import type { ChatModel, ModelPart, ModelRequest } from '../model-parts.ts';
import type { SilenceLimits } from './silence-limits.ts';

/**
 * The limits below are ten pieces, or 200 ms. A shorter piece would leave less room for a busy
 * machine to be late.
 */
const PIECE_MS = 20;

/** Sends the parts of an answer with a short pause before each. */
function streamSlowly(deltas: object[]) {
  async function* events() {
    // The closing choice is added to every answer, including those that contain only text.
    const choices = [
      ...deltas.map((delta) => ({ delta })),
      { delta: {}, finish_reason: 'tool_calls' },
    ];
    for (const choice of choices) {
      // Each choice travels as an event of its own, ended by a blank line, so the reader gets the
      // answer bit by bit.
      yield new TextEncoder().encode(`data: ${JSON.stringify({ choices: [choice] })}\n\n`);
      await pause(PIECE_MS);
    }
  }
  return new Response(ReadableStream.from(events()));
}

/** Splits the arguments of a call into pieces of a few letters, as models send them. */
const callInPieces = (name: string, input: object) =>
  (JSON.stringify(input).match(/.{1,5}/gs) ?? []).map((written, piece) => ({
    tool_calls: [
      { index: 0, ...(piece === 0 && { id: name }), function: { name, arguments: written } },
    ],
  }));

/**
 * Starts an assistant whose managed model is the given one, so that a test controls both the pace
 * of the answer and the time allowed for it.
 */
const startWith = (model: ChatModel, limits: SilenceLimits) =>
  startAssistant({
    limits,
    reply: () => ({}),
    services: {
      createManagedAgentModel: async () => ({ model, userId: 'ada', metadata: {}, headers: {} }),
    },
  });

test('a model has its time from when it was told everything', async () => {
  async function* stream({ onSending }: ModelRequest): AsyncGenerator<ModelPart> {
    // Sending takes 30 pieces, about 600 ms, which is three times the limit for the first event.
    // The run survives only if that time is counted from the last onSending and not from the
    // start.
    for (let piece = 0; piece < 30; piece += 1) {
      await pause(PIECE_MS);
      onSending?.();
    }
    yield { type: 'text-delta', text: 'Three hats.' };
    yield { type: 'finish-step', finishReason: 'stop' };
  }
  const model: ChatModel = { stream, answer: async () => '' };
  const { runs, startNewAgentRun } = startWith(model, { firstEventMs: 10 * PIECE_MS, idleMs: 0 });
  const { runId } = await askAssistant({ startNewAgentRun }, 'What is this?');
  const run = runs.getRun(runId)!;
  // Waiting for either ending lets a failed run show up at once in the next line, instead of after
  // the polling time.
  await expect.poll(() => run.status).toMatch(/completed|failed/);
  expect(run.status).toBe('completed');
});

test('a model that takes its time over a long tool call is not given up', async () => {
  const limits = { firstEventMs: 10 * PIECE_MS, idleMs: 10 * PIECE_MS };
  // As JSON, the call with this node has 180 characters, so it arrives in 36 pieces over some 720
  // ms. That is far beyond the idle limit of 200 ms, though no single gap comes near it.
  const node = {
    clientRef: 'a',
    type: 'Text',
    position: { x: 0, y: 0 },
    prompt: 'rain '.repeat(20),
  };
  const answers = [
    callInPieces('loadSkill', { skillId: 'skill-index' }),
    callInPieces('createNodes', { nodes: [node] }),
  ];
  // Each request takes the next answer: first the skill is loaded, then the nodes are created. A
  // further request would get an answer with just the closing choice.
  const model = createChatModel('slow', async () => streamSlowly(answers.shift() ?? []));
  const { runs, startNewAgentRun } = startWith(model, limits);
  const { runId } = await askAssistant({ startNewAgentRun }, 'Write of the rain');
  const run = runs.getRun(runId)!;
  await expect.poll(() => run.status).toBe('waiting_for_tool_results');
  // The call is found under its tool's name because callInPieces uses the name as the call's id.
  expect(run.pendingToolCalls.get('createNodes')?.input).toMatchObject({ nodes: [node] });
});

test('a model that thinks without a word is not given up while signs of life come', async () => {
  const limits = { firstEventMs: 10 * PIECE_MS, idleMs: 10 * PIECE_MS };
  // Twenty empty deltas last about 400 ms, twice either limit. They come both before the first
  // word and between the two texts, so each of the limits is put to the test.
  const nothing = Array.from({ length: 20 }, () => ({ role: 'assistant', content: '' }));
  const answer = [...nothing, { content: 'Rain, ' }, ...nothing, { content: 'then sun.' }];
  const model = createChatModel('slow', async () => streamSlowly(answer));
  const { runs, startNewAgentRun } = startWith(model, limits);
  const { runId } = await askAssistant({ startNewAgentRun }, 'What will the weather be?');
  const run = runs.getRun(runId)!;
  await expect.poll(() => run.status).toMatch(/completed|failed/);
  // The empty deltas must keep the run alive without leaving anything in the text.
  expect(run.transcript.at(-1)?.content).toBe('Rain, then sun.');
});

// Both cases use the same calls and differ only in the node that is deleted. Deleting the old boat
// must come first to free its name, while the sketch must stay until the new node is connected to
// it and ordered.
test.each([
  [
    'a deleted node makes room for a new one of its name',
    { clientRef: 'boat' },
    ['deleteNodes', 'createNodes', 'connectNodes', 'queueNodes'],
  ],
  [
    'a node is deleted once what is made from it is ordered',
    { nodeId: 'sketch' },
    ['createNodes', 'connectNodes', 'queueNodes', 'deleteNodes'],
  ],
])(
  'what a model calls in one answer runs in the order in which it can work: %s',
  async (_, deleted, order) => {
    const boat = { clientRef: 'boat', type: 'Image', position: { x: 0, y: 0 } };
    const target = { clientRef: 'boat' };
    // The model's own order can't work: it orders and connects the boat before creating it.
    const calls = [
      { id: 'a', name: 'queueNodes', input: { targets: [target] } },
      {
        id: 'b',
        name: 'connectNodes',
        input: { connections: [{ source: { nodeId: 'sketch' }, target }] },
      },
      { id: 'c', name: 'createNodes', input: { nodes: [boat] } },
      { id: 'd', name: 'deleteNodes', input: { targets: [deleted] } },
    ];
    const { runs, startNewAgentRun } = startAssistant({ reply: () => ({ calls }) });
    const { runId } = await askAssistant({ startNewAgentRun });
    const run = runs.getRun(runId)!;
    await expect.poll(() => run.status).toBe('waiting_for_tool_results');
    // A Map yields its values in the order of insertion, so this list shows the order in which the
    // calls were put up.
    expect([...run.pendingToolCalls.values()].map(({ toolName }) => toolName)).toEqual(order);
  },
);
