/*
 * Plays whole assistant runs against a signed-in sandbox and checks the events, tool calls and
 * errors they end with. One sandbox and one picture serve all the tests, while each run gets its
 * own assistant window. A run is followed as a stream of events that may break, and tool calls
 * meant for the window are carried out on a canvas and answered before the next event is read.
 * Agreement is kept in the sandbox, so the table of endings counts on the consent given by the
 * films before it.
 */
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type AgentRunEvent, ANSWER_WAS_CUT_OFF } from '../shared/agent/run.ts';
import { openAssistantWindow } from './kit/assistant-window.ts';
import { createRandom } from './kit/random.ts';
import { startSignedInSandbox } from './kit/signed-in-sandbox.ts';

let sandbox: Awaited<ReturnType<typeof startSignedInSandbox>>;
let picture: Buffer;

beforeAll(async () => {
  sandbox = await startSignedInSandbox();
  const shape = { width: 64, height: 36, channels: 3, background: 'teal' } as const;
  picture = await sharp({ create: shape }).png().toBuffer();
});
afterAll(() => sandbox.close());

/**
 * Reads the token when called, so it works only after the sandbox has started. The message doubles
 * as the chat id, which puts different messages in different chats.
 */
const request = (message: string) => ({
  workflowId: 'boat',
  workflowTitle: 'Boat',
  chatId: message,
  message,
  canvasContext: { nodes: [] },
  attachments: [],
  idToken: sandbox.idToken,
  modelOptions: { toolPermissionMode: 'auto' },
});

/** Has the window play a whole run, losing its stream now and then. */
async function converse(message: string, seed = 1) {
  const window = await openAssistantWindow(picture);
  const canvas = window.openCanvas('boat');
  // The breaks in the stream are drawn from this seed, with a chance of one in ten each time the
  // callback is asked.
  const { chance } = createRandom(seed);
  const { status, body } = await window.call('/runs', {
    ...request(message),
    canvasContext: canvas.describe(),
  });
  // The call is answered while the run is still queued, so everything else is learned from the
  // stream.
  expect([status, body.status]).toEqual([200, 'queued']);
  const events: AgentRunEvent[] = [];
  for await (const event of window.follow(body.runId, () => chance(0.1))) {
    events.push(event);
    // Other events, and tool calls not marked for the window, are recorded and need no reply.
    if (event.type !== 'tool_call' || !event.frontendExecuted) continue;
    const { toolCallId } = event;
    const result = await canvas.run(event);
    // The result is sent under the id of its call, which ties it to the right one when a run makes
    // several.
    const answer = await window.call(`/runs/${body.runId}/tool-results`, { toolCallId, result });
    expect(answer.status).toBe(200);
  }
  const text = events.map((event) => (event.type === 'assistant_delta' ? event.delta : ''));
  // Joins the window, the canvas and the outcome in one object, so a test can still make calls or
  // look into the stores after the run.
  return { ...window, ...canvas, runId: body.runId as string, events, text: text.join('') };
}

test('a film comes about over a connection that breaks, and no event is missed or told twice', async () => {
  await sandbox.answerAgreement(true);
  const wish = 'Please make a short film of a paper boat in the rain, four shots';
  const film = await converse(wish);
  expect(film.events.at(-1)).toMatchObject({ type: 'run_completed' });
  // Compares the followed events with the stored ones in order, so a lost, repeated or swapped
  // event fails.
  expect(film.events).toEqual(film.agentStores.runs.getRun(film.runId)?.events);
  const calls = film.events.flatMap((event) => (event.type === 'tool_call' ? event.toolName : []));
  expect(calls).toEqual([
    'loadSkill',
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
  const failed = film.events.filter((event) => event.type === 'tool_result' && !event.result.ok);
  expect(failed).toEqual([]);
  const clips = film.canvas.getState().nodes.filter(({ type }) => type === 'Video');
  // Each of the four clips must have one parent and last four seconds.
  expect(clips.map(({ parentIds, videoDuration }) => [parentIds.length, videoDuration])).toEqual(
    Array(4).fill([1, 4]),
  );
  expect(film.text).toContain('four shots of four seconds');
  const { runs } = (await film.call('/runs?workflowId=boat')).body;
  // Matching against an array also checks its length, so the list must hold this one run and no
  // other.
  expect(runs).toMatchObject([{ runId: film.runId, status: 'completed', firstUserMessage: wish }]);
});

test('a film of six shots with two repairs ends in its closing words', async () => {
  await sandbox.answerAgreement(true);
  const film = await converse('Please make a film of a night train, six shots');
  expect(film.events.at(-1)).toMatchObject({ type: 'run_completed' });
  expect(film.text).toContain('six shots');
  const failed = film.events.filter((event) => event.type === 'tool_result' && !event.result.ok);
  expect(failed).toEqual([]);
  const steps = film.events.filter(({ type }) => type === 'model_request_started');
  // Counts the requests to the model, so an extra or a saved round shows even when the film itself
  // comes out right.
  expect(steps).toHaveLength(21);
});

const RETRY = 'Retry the turn; your canvas changes are preserved.';

// A row with an error must end in run_error, and one without it must complete. The row too-long
// has both, since the words that arrived before the end are still expected. Tools lists what is
// called after loadSkill.
test.each([
  { name: 'refused-key', text: 'All is well again.' },
  { name: 'garbled-call', text: 'All is well again.', tools: ['createNodes', 'createNodes'] },
  { name: 'slipped-call', text: 'All is well again.', tools: ['createNodes'] },
  { name: 'unknown-tool', text: 'All is well again.', tools: ['imageEdit'] },
  { name: 'same-id', text: 'All is well again.', tools: ['createNodes', 'createNodes'] },
  { name: 'written-call', text: 'I place it. ' },
  { name: 'declined', text: 'I can’t help with that.' },
  { name: 'nothing', error: 'The model returned no response or tool call.' },
  { name: 'too-long', text: 'The boat sails on and', error: ANSWER_WAS_CUT_OFF },
  { name: 'cut', error: `Managed model connection failed. ${RETRY}` },
  { name: 'blocked', error: 'Managed model authorization failed. Reconnect and try again.' },
  { name: 'busy', error: 'Agent burst limit reached. Wait a minute, then continue this turn.' },
  {
    name: 'allowance-used',
    error: 'Monthly Agent allowance reached. Please wait until your usage resets, then try again.',
  },
  {
    name: 'out-of-order',
    error: 'The generation service is temporarily unavailable. Try again.',
  },
])('$name ends in good order', async ({ name, text, tools = [], error }) => {
  const run = await converse(`sandbox:${name}`);
  const last = run.events.at(-1);
  expect(last).toMatchObject(error ? { type: 'run_error', error } : { type: 'run_completed' });
  expect(run.text).toContain(text ?? '');
  // An angle bracket would mean that markup had reached the words shown to the person.
  expect(run.text).not.toContain('<');
  const called = run.events.flatMap((event) =>
    event.type === 'tool_call' ? [event.toolName] : [],
  );
  // For garbled-call this expects loadSkill and then createNodes twice. A row without tools
  // expects loadSkill alone.
  expect(called).toEqual(['loadSkill', ...tools]);
});

test('only with the agreement of the person, and only for the application itself', async () => {
  const { base, own, call } = await openAssistantWindow(picture);
  await sandbox.answerAgreement(false);
  const refused = { error: expect.any(String), code: 'AGENT_DATA_CONSENT_REQUIRED' };
  expect(await call('/runs', request('Hello'))).toEqual({ status: 403, body: refused });
  // Agreement is given before the foreign origin is tried, so that the second refusal cannot come
  // from a missing consent. It also leaves the sandbox agreed for the tests that follow.
  await sandbox.answerAgreement(true);
  const elsewhere = await fetch(`${base}/runs`, { headers: { Origin: 'https://example.com' } });
  expect(elsewhere.status).toBe(403);
  const stream = await fetch(`${base}/runs/none/events`, { headers: own });
  expect([stream.status, await stream.json()]).toEqual([404, { error: 'Run not found' }]);
  expect(stream.headers.get('access-control-allow-origin')).toBe('*');
});

// Each change is laid over a request that is otherwise complete, so the status comes from that one
// difference. Tool results for an unknown run give 400 without a call id, but 409 once an id and a
// result are there.
test.each([
  [400, '/runs', { message: ' ' }],
  [400, '/runs', { canvasContext: undefined }],
  [400, '/runs', { chatId: '' }],
  [400, '/runs/none/tool-results', {}],
  [409, '/runs/none/tool-results', { toolCallId: 'a', result: { ok: true } }],
  [404, '/runs/none/cancel', {}],
  [404, '/runs/none/resume', {}],
])('answers %i to %s with %o', async (status, path, change) => {
  const { call } = await openAssistantWindow(picture);
  const answer = await call(path, { ...request('Hello'), ...change });
  expect(answer).toMatchObject({ status, body: { error: expect.any(String) } });
});
