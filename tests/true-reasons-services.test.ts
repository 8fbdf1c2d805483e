/*
 * Lets the provider sandbox answer as services do when something is wrong, and compares what the
 * card then says with the recorded wording. Each line of the fixture names a service and a call,
 * and `CALLS` turns these into a model to order and a route to answer. `readOnCard` sends the
 * order through a backend and follows it to its end. It then reads the failure as the browser and,
 * for a refused order, also as the desktop application would show it. The sandbox is shared, so
 * the answers of a service are tried one after the other.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { createAppLocals } from '../server/app-locals.ts';
import { normalizeIpcError } from '../server/ipc/ipc-errors.ts';
import { stableTaskUUID } from '../server/services/runware/images.ts';
import { createGenerationBench } from '../server/testing/generation-bench.ts';
import { PNG } from '../server/testing/media-samples.ts';
import { Failure } from '../shared/failure.ts';
import { findExecutionErrors } from '../src/agents/canvas-snapshot.ts';
import { describeFailure } from '../src/generation/node-failure.ts';
import { startBackend } from './kit/backend.ts';
import { drawClipsOnceHere } from './kit/draw-clips-once.ts';
import { keepLog } from './kit/kept-log.ts';
import { makeNode } from './kit/make-node.ts';
import { shareProviderSandbox } from './kit/provider-sandbox.ts';
import { SERVICE_ACCOUNT } from './kit/service-account.ts';

/** Nobody has to wait between two tries. */
vi.mock('../shared/pause.ts', () => ({
  // Cuts long pauses and leaves short ones alone: 5000 becomes 20, and 5 remains 5.
  pause: (ms: number) => new Promise((done) => setTimeout(done, Math.min(ms, 20))),
}));

interface ServiceAnswer {
  /**
   * Together with `call`, this has to be a key in `CALLS`. An unknown pair throws before anything
   * is ordered.
   */
  service: string;
  /** The request that is answered in this way. */
  call: string;
  status: number;
  headers?: Record<string, string>;
  /**
   * May contain `{{task}}`, which is replaced by the id that belongs to the job.
   */
  answer: unknown;
  /** Whether the order was carried out all the same. */
  late?: boolean;
  /** What is really the matter. */
  means: string;
  /** What the card says, with its advice. */
  reads: string;
}

/** What services really answer to people who use their own keys, and what these people read. */
const ANSWERS = readFileSync(join(import.meta.dirname, 'fixtures/service-answers.jsonl'), 'utf8')
  .trim()
  .split('\n')
  .map((line): ServiceAnswer => JSON.parse(line));

const VERTEX = '/vertex/v1beta1/projects/:project/locations/:location';
const VERTEX_MODEL = `POST ${VERTEX}/publishers/google/models/:method`;
const FAL_REQUEST = 'GET /fal/queue/:owner/:app/requests/:id';
const GEMINI = 'POST /gemini/v1beta/interactions';

/** For each call of a service, the model that is ordered and the route that answers. */
const CALLS: Record<string, Record<string, [model: string, route: string]>> = {
  gemini: { order: ['gemini-flash', GEMINI] },
  vertex: {
    'sign-in': ['vertex-gemini-flash', 'POST /vertex/token'],
    order: ['vertex-gemini-flash', VERTEX_MODEL],
    'clip status': ['vertex-veo-3.1-lite', VERTEX_MODEL],
  },
  openai: { order: ['gpt-image-2', 'POST /openai/v1/images/generations'] },
  xai: {
    order: ['grok-imagine-image-2.0', 'POST /xai/v1/images/generations'],
    status: ['grok-imagine-image-2.0', 'GET /xai/v1/images/:id'],
    'clip order': ['grok-imagine-video-1.5', 'POST /xai/v1/videos/generations'],
    'clip status': ['grok-imagine-video-1.5', 'GET /xai/v1/videos/:id'],
  },
  fal: {
    upload: ['fal-nano-banana-pro', 'POST /fal/rest/storage/upload/initiate'],
    order: ['fal-nano-banana-pro', 'POST /fal/queue/*endpoint'],
    status: ['fal-nano-banana-pro', `${FAL_REQUEST}/status`],
    result: ['fal-nano-banana-pro', FAL_REQUEST],
  },
  kie: {
    upload: ['kie-seedream-5-lite', 'POST /kie-files/api/file-base64-upload'],
    order: ['kie-seedream-5-lite', 'POST /kie/api/v1/jobs/createTask'],
    status: ['kie-seedream-5-lite', 'GET /kie/api/v1/jobs/recordInfo'],
    'clip status': ['kie-veo3-fast', 'GET /kie/api/v1/veo/record-info'],
  },
  runware: {
    order: ['runware-ideogram-4-turbo', 'POST /runware/v1'],
    status: ['runware-ideogram-4-turbo', 'POST /runware/v1'],
  },
  openrouter: {
    order: ['openrouter-muse-image', 'POST /openrouter/v1/images'],
    'clip status': ['openrouter-wan-3', 'GET /openrouter/v1/videos/:id'],
  },
};

/**
 * The same recognisable key for every service. `PRIVATE` matches it, so a key that shows up in a
 * message or in the log fails the test.
 */
const KEYS = Object.fromEntries(
  ['FAL', 'GEMINI', 'KIE', 'OPENAI', 'OPENROUTER', 'RUNWARE', 'XAI'].map((name) => [
    `${name}_API_KEY`,
    'sk-secret-of-ada-4711',
  ]),
);
/** The keys and accounts that the answers name. */
const PRIVATE =
  /secret-?of-?ada|57882982|41108264|72007060|105102389|proj_|org-|user_2abc|481c7584|16f2151a|e9fe19cb/i;

const sandbox = await shareProviderSandbox();
const readLog = keepLog();

drawClipsOnceHere();

const COMES = 'The result comes.';
/**
 * For one answer, not for a whole service, which has the two minutes given at the end.
 */
const PATIENCE = { timeout: 12_000, interval: 50 };

/** Orders from a service that answers so once, and returns what the card says in the end. */
async function readOnCard({ service, call, ...answer }: ServiceAnswer) {
  const [model, route] = CALLS[service]![call]!;
  // A new library for each answer, so no job or setting is left from the one before.
  const { libraryDir, jobs } = createGenerationBench();
  const configDir = join(libraryDir, 'config');
  mkdirSync(configDir);
  const own = { ...KEYS, GOOGLE_VERTEX_SERVICE_ACCOUNT_JSON: SERVICE_ACCOUNT };
  // Written before the backend starts, which finds the keys in this folder.
  writeFileSync(join(configDir, 'api-keys.json'), JSON.stringify({ own }));
  const locals = createAppLocals({ libraryDir, configDir }, {});
  const backend = await startBackend(jobs, locals);
  const jobId = crypto.randomUUID();
  await sandbox.reset();
  // The order is answered by the same route.
  if (route.startsWith('POST') && call.endsWith('status')) {
    // Takes up the order with a delay of 1 ms and no error, so the real fault is left for the
    // question about the status. For `runware`, both go to `POST /runware/v1`.
    await sandbox.addFault(route, { delayMs: 1 });
  }
  // The id follows from `jobId`, which is new each time, so a recorded answer can't contain it. It
  // is replaced in the JSON text, wherever it stands.
  const body = JSON.stringify(answer.answer).replaceAll('{{task}}', stableTaskUUID(jobId));
  await sandbox.addFault(route, { ...answer, answer: JSON.parse(body) });

  const isClip = call.startsWith('clip');
  const order = {
    nodeId: 'fox',
    workflowId: 'film',
    jobId,
    prompt: 'A fox',
    duration: 4,
    ...(call === 'upload' && { imageBase64: PNG }),
  };
  const field = isClip ? 'videoModel' : 'imageModel';
  const path = isClip ? 'generate-video' : 'generate-image';
  const first = await backend.call(path, { ...order, [field]: model });
  const ask = async () => {
    const { body } = await backend.call(`generation-status/fox?workflowId=film&jobId=${jobId}`);
    // `false` lets the waiting go on. Anything but "pending" ends it with the whole body.
    return body.status !== 'pending' && body;
  };
  const end =
    first.status === 202
      ? await vi.waitUntil(ask, PATIENCE).catch(() => ({ errorMessage: 'It never ends.' }))
      : first.body;
  if (end.resultUrl) return COMES;
  // A refused order may carry its text in `error` and have no `failure`. The body itself then
  // serves as the failure, together with the status of the response.
  const { error, errorMessage = error, failure = { ...end, statusCode: first.status } } = end;
  const node = makeNode('fox', isClip ? 'Video' : 'Image', { [field]: model });
  // Follows the way of a real failure: it is described, written onto the card, and read from there
  // again.
  const read = (thrown: unknown) => {
    const failed = { ...node, ...describeFailure(node, thrown, { instanceId: 'fox' }) };
    return findExecutionErrors([failed])[0]?.errorMessage;
  };
  const inBrowser = read(new Failure(errorMessage, failure));
  if (first.status === 202) return inBrowser;
  // In the desktop application, the answer to an order crosses from another process.
  const thrown = new Failure(errorMessage, { ...failure, payload: end });
  const { message, ...record } = normalizeIpcError('image-generation', thrown);
  const inDesktop = read(new Failure(message, { ...record }));
  // One text if both agree. If not, both are returned, which matches no recorded wording and shows
  // the difference.
  return inDesktop === inBrowser ? inBrowser : `${inBrowser} / ${inDesktop}`;
}

test.each(Object.keys(CALLS))(
  '%s: people read what is the matter',
  async (service) => {
    const own = ANSWERS.filter((answer) => answer.service === service);
    const told = [];
    for (const answer of own) told.push({ ...answer, reads: await readOnCard(answer) });
    // Whole entries are compared, so a mismatch also shows the call and what was really the
    // matter.
    expect(told).toEqual(own);
    // Only the wording and the log are searched, as the recorded answers themselves may name keys
    // and accounts.
    expect(JSON.stringify(told.map(({ reads }) => reads)) + readLog()).not.toMatch(PRIVATE);
  },
  120_000,
);
