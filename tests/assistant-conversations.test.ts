/*
 * Lets the real model client talk to a sandbox gateway and checks how runs go on, end and fail.
 * converse repeats the steps of a run: it sends the conversation so far, collects the streamed
 * parts, has the calls answered and stops at a step without calls. The message list is rebuilt for
 * each step from the wish and all results. Wishes that begin with 'sandbox:' choose a certain
 * behaviour of the gateway.
 */
import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createManagedAgentModel } from '../server/new-agent/model/index.ts';
import type { ModelMessage, ModelPart, ToolCallPart } from '../server/new-agent/model-parts.ts';
import { getNewAgentAISDKTools } from '../server/new-agent/tools/tool-contract.ts';
import { SERVER_EXECUTED_TOOLS } from '../shared/agent/tool-names.ts';
import { openAgentCanvas } from './kit/agent-canvas.ts';
import { startSignedInSandbox } from './kit/signed-in-sandbox.ts';

const tools = getNewAgentAISDKTools();
let sandbox: Awaited<ReturnType<typeof startSignedInSandbox>>;

beforeAll(async () => {
  sandbox = await startSignedInSandbox();
});
afterAll(() => sandbox.close());

type CallPart = Extract<ModelPart, ToolCallPart>;
type Result = Record<string, unknown>;

/** Plays a run to its end: each step is told all calls so far, with what a canvas would answer. */
async function converse(
  wish: string,
  {
    answer = () => ({ ok: true }),
    system = 'Canvas nodes:\n- none',
    signal,
  }: {
    answer?(call: CallPart): Result | Promise<Result>;
    system?: string;
    signal?: AbortSignal;
  } = {},
) {
  const { model } = await createManagedAgentModel();
  // One id serves all steps of this run, and another run gets its own.
  const headers = { 'x-morlavex-generation-id': randomUUID() };
  const parts: ModelPart[] = [];
  const results: { call: CallPart; result: Result }[] = [];
  const evidence: object[] = [];
  // Ends a run that would go on calling forever. The tests then fail on what it has collected by
  // that time.
  for (let step = 0; step < 13; step++) {
    // Marks where the parts of this step begin. If the first step gave five parts, the second
    // looks for calls from index 5 on, so no call is answered twice.
    const begun = parts.length;
    const messages = conversation(wish, results, evidence);
    const request = { system, messages, tools, headers, signal, reasoning: 'low' };
    for await (const part of model.stream(request)) parts.push(part);
    const calls = parts.slice(begun).filter((part) => part.type === 'tool-call');
    if (!calls.length) break;
    for (const call of calls) {
      // A call that could not be read never reaches the canvas. Its error is returned as the
      // result, which lets the model try again in the next step.
      const result = call.invalid ? { ok: false, error: String(call.error) } : await answer(call);
      // Outcomes of generations are also kept apart, because conversation repeats them all in a
      // user message at the end.
      if (result.jobs) evidence.push({ jobs: result.jobs });
      results.push({ call, result });
    }
  }
  // The texts of all steps are joined without a space, which explains 'I place them first.Both are
  // there.' in the table below.
  const text = parts.map((part) => (part.type === 'text-delta' ? part.text : '')).join('');
  return { parts, text, results, calls: results.map(({ call }) => call) };
}

function conversation(
  wish: string,
  results: { call: CallPart; result: Result }[],
  evidence: object[],
): ModelMessage[] {
  const asked: ModelMessage = { role: 'user', content: wish };
  if (!results.length) return [asked];
  // A result belongs to its call by this id and name, so both messages take them from the same
  // place.
  const idsOf = ({ toolCallId, toolName }: CallPart) => ({ toolCallId, toolName });
  // Calls of different steps are put into a single assistant message, followed by a single message
  // with all results in the same order.
  const settled = `Accepted generation attempts have now settled.\n${JSON.stringify(evidence)}`;
  return [
    asked,
    {
      role: 'assistant',
      content: results.map(({ call }) => ({
        type: 'tool-call',
        ...idsOf(call),
        input: call.input,
      })),
    },
    {
      role: 'tool',
      content: results.map(({ call, result }) => ({
        type: 'tool-result',
        ...idsOf(call),
        output: { type: 'json', value: result },
      })),
    },
    ...(evidence.length ? [{ role: 'user', content: settled } as const] : []),
  ];
}

test('a film is placed, made, looked at, mended where it failed, and reported', async () => {
  const { canvas, execute } = openAgentCanvas();
  const film = await converse('Please make a short film of a paper boat in the rain, four shots', {
    async answer(call) {
      // These tools are not run on the canvas, so a plain success is enough for them.
      if (SERVER_EXECUTED_TOOLS.has(call.toolName)) return { ok: true };
      const { nodes, ...result } = await execute(call);
      const jobs = result.queuedNodeIds?.map((nodeId) => {
        // Plays the generation service: a node with 'forbidden' in its prompt fails, all others
        // succeed. The model therefore has to change the prompt and queue the node again.
        const isRefused = canvas.getNode(nodeId)?.prompt.includes('forbidden');
        const resultUrls = ['/library/videos/a.mp4'];
        return {
          nodeId,
          ...(isRefused ? { status: 'failed' } : { status: 'succeeded', resultUrls }),
        };
      });
      // Jobs are added only if something was queued, since converse takes their presence as
      // evidence of settled generations.
      return { ...result, ...(jobs?.length && { jobs }) };
    },
  });
  expect(film.results.filter(({ result }) => !result.ok)).toEqual([]);
  // The last two calls are the mending: updateNodes rewrites a prompt and the second queueNodes
  // generates again.
  expect(film.calls.map(({ toolName }) => toolName)).toEqual([
    'createNodes',
    'connectNodes',
    'queueNodes',
    'read_image',
    'read_image',
    'reviewGeneratedTake',
    'reviewGeneratedTake',
    'reviewGeneratedTake',
    'updateNodes',
    'queueNodes',
  ]);
  expect(film.text).toContain('four shots of four seconds');
  const { nodes } = canvas.getState();
  const clips = nodes.filter(({ type }) => type === 'Video');
  expect([nodes.length, clips.length]).toEqual([8, 4]);
  // Each shot has one parent and lasts four seconds, and after the mending no prompt may hold the
  // refused word.
  for (const { parentIds, videoDuration, prompt } of clips) {
    expect([parentIds.length, videoDuration]).toEqual([1, 4]);
    expect(prompt).not.toContain('forbidden');
  }
});

// In this table invalid has one entry per call, true where the call could not be read. [true,
// false] is a bad call followed by a good one, and a missing list means that no call is made.
test.each([
  { name: 'refused-key', text: 'All is well again.' },
  { name: 'refused-model', text: 'All is well again.' },
  { name: 'garbled-call', text: 'All is well again.', invalid: [true, false] },
  { name: 'slipped-call', text: 'All is well again.', invalid: [true] },
  { name: 'unknown-tool', text: 'All is well again.', invalid: [true] },
  { name: 'same-id', text: 'All is well again.', invalid: [false, false] },
  { name: 'several-calls', text: 'I place them first.Both are there.', invalid: [false, false] },
  { name: 'one-picture', text: 'Your picture is ready.', invalid: [false, false] },
  { name: 'declined', text: 'I can’t help with that.' },
  { name: 'filtered', text: '' },
  { name: 'nothing', text: '' },
])('$name ends by itself', async ({ name, text, invalid = [] }) => {
  const run = await converse(`sandbox:${name}`);
  expect(run.text).toBe(text);
  expect(run.calls.map((call) => call.invalid === true)).toEqual(invalid);
  // The ids must differ even where the gateway repeats one: 'same-id' has two calls and needs two
  // ids.
  expect(new Set(run.calls.map(({ toolCallId }) => toolCallId)).size).toBe(invalid.length);
  expect(run.parts.at(-1)?.type).toBe('finish-step');
});

test.each([
  ['cut', { code: 'MODEL_ANSWER_LOST' }],
  ['cut-call', { code: 'MODEL_ANSWER_LOST' }],
  ['blocked', { statusCode: 403 }],
  ['busy', { statusCode: 429, retryAfterMs: 20_000 }],
  ['allowance-used', { statusCode: 400, data: { type: 'budget_exceeded' } }],
  ['out-of-order', { statusCode: 500 }],
])('%s fails after one request', async (name, failure) => {
  const requests = async () => (await fetch(`${sandbox.gateway.url}/sandbox/requests`)).json();
  const count = async () => ((await requests()) as object[]).length;
  const before = await count();
  await expect(converse(`sandbox:${name}`)).rejects.toMatchObject(failure);
  // One more request than before shows that the failure was reported at once and not tried again.
  expect(await count()).toBe(before + 1);
});

test.each(['silence', 'stall'])('%s lasts until the run is stopped', async (name) => {
  const stop = new AbortController();
  const run = converse(`sandbox:${name}`, { signal: stop.signal });
  run.catch(() => {});
  // Whichever comes first wins. If the run ended within 500 ms, its outcome would take the place
  // of 'quiet' and the comparison would fail.
  expect(await Promise.race([run, new Promise((end) => setTimeout(end, 500, 'quiet'))])).toBe(
    'quiet',
  );
  stop.abort();
  await expect(run).rejects.toMatchObject({ name: 'AbortError' });
});

test('the canvas is seen by whoever deletes something from it', async () => {
  // The wish names no node, so the id in the expected call can only come from this description of
  // the canvas.
  const system = 'Canvas nodes:\n- node-1: Image status=success result=present title="Boat"';
  const { calls } = await converse('sandbox:delete', { system });
  expect(calls[0]).toMatchObject({ input: { targets: [{ nodeId: 'node-1' }] } });
});
