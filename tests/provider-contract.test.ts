import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { createAppLocals } from '../server/app-locals.ts';
import { GENERATION_PROVIDERS } from '../server/services/generation/provider-table.ts';
import type { GenerationProvider } from '../server/services/providers/provider.ts';
import { createGenerationBench } from '../server/testing/generation-bench.ts';
import { PNG, recordMp4 } from '../server/testing/media-samples.ts';
import { MAY_HAVE_BEEN_CHARGED } from '../shared/services/paid-request.ts';
import { startBackend } from './kit/backend.ts';
import { countRequests } from './kit/count-requests.ts';
import { drawClipsOnceHere } from './kit/draw-clips-once.ts';
import { keepLog } from './kit/kept-log.ts';
import { type SeenRequest, shareProviderSandbox } from './kit/provider-sandbox.ts';
import { PRIVATE_KEY, SERVICE_ACCOUNT } from './kit/service-account.ts';

/** Pika is offered only where a setting leads to it. */
vi.hoisted(() => vi.stubEnv('MORLAVEX_PIKA_API_URL', 'https://pika.test'));

/** Nobody has to wait between two looks at a task. */
vi.mock('../shared/pause.ts', () => import('./kit/short-pause.ts'));

/** Nor for an answer that never comes. */
vi.mock('../server/utils/abort-when-silent.ts', async (importOriginal) => {
  const { abortWhenSilent } =
    await importOriginal<typeof import('../server/utils/abort-when-silent.ts')>();
  const sooner: typeof abortWhenSilent = (ms, work) => abortWhenSilent(ms / 100, work);
  return { abortWhenSilent: sooner };
});

/** The files lie on another host than the service, as they mostly do. */
vi.mock('../sandbox/providers/studio.ts', async (importOriginal) => {
  const studio = await importOriginal<typeof import('../sandbox/providers/studio.ts')>();
  const addressOf: typeof studio.addressOf = (call, path) => {
    const address = studio.addressOf(call, path);
    return path.startsWith('/files/') ? address.replace('127.0.0.1', 'localhost') : address;
  };
  return { ...studio, addressOf };
});

const VERTEX = '/vertex/v1beta1/projects/:project/locations/:location';
const FAL = 'GET /fal/queue/:owner/:app/requests/:id/status';

interface Service {
  model: string;
  order: string;
  /** Where its tasks are asked for; the same route takes orders where it begins with POST. */
  look?: string;
  /** The answer to an accepted order that brings neither a task nor a result, unless it is `{}`. */
  empty?: object | 'costs nothing';
}

const SERVICES: Service[] = [
  { model: 'fal-nano-banana-pro', order: 'POST /fal/queue/*endpoint', look: FAL },
  { model: 'fal-wan-3', order: 'POST /fal/queue/*endpoint', look: FAL },
  {
    model: 'grok-imagine-image-2.0',
    order: 'POST /xai/v1/images/generations',
    look: 'GET /xai/v1/images/:id',
  },
  {
    model: 'grok-imagine-video-1.5',
    order: 'POST /xai/v1/videos/generations',
    look: 'GET /xai/v1/videos/:id',
  },
  { model: 'openrouter-muse-image', order: 'POST /openrouter/v1/images', empty: 'costs nothing' },
  {
    model: 'openrouter-wan-3',
    order: 'POST /openrouter/v1/videos',
    look: 'GET /openrouter/v1/videos/:id',
  },
  {
    model: 'kie-seedream-5-lite',
    order: 'POST /kie/api/v1/jobs/createTask',
    look: 'GET /kie/api/v1/jobs/recordInfo',
    empty: { code: 200, data: {} },
  },
  {
    model: 'kie-veo3-fast',
    order: 'POST /kie/api/v1/veo/generate',
    look: 'GET /kie/api/v1/veo/record-info',
    empty: { code: 200, data: null },
  },
  ...['pika-muse-image', 'pika-wan-3'].map((model) => ({
    model,
    order: 'POST /pika/v1/media/*operation',
    look: 'GET /pika/v1/media/jobs/:id',
    empty: { status: 'queued' },
  })),
  ...['runware-ideogram-4-turbo', 'runware-wan-3'].map((model) => ({
    model,
    order: 'POST /runware/v1',
    look: 'POST /runware/v1',
  })),
  { model: 'vertex-gemini-flash', order: `POST ${VERTEX}/publishers/google/models/:method` },
  {
    model: 'vertex-veo-3.1-lite',
    empty: { done: false },
    order: `POST ${VERTEX}/publishers/google/models/:method`,
    look: `POST ${VERTEX}/publishers/google/models/:method`,
  },
  {
    model: 'vertex-gemini-omni',
    order: `POST ${VERTEX}/interactions`,
    look: `GET ${VERTEX}/interactions/:id`,
    empty: { status: 'in_progress' },
  },
  { model: 'gpt-image-2', order: 'POST /openai/v1/images/generations' },
  { model: 'gemini-flash', order: 'POST /gemini/v1beta/interactions' },
  { model: 'gemini-omni', order: 'POST /gemini/v1beta/interactions' },
];

const CLIP = `data:video/mp4;base64,${recordMp4().toString('base64')}`;

const KEY = 'secret-of-ada-4711';
const KEYS = Object.fromEntries(
  ['FAL', 'GEMINI', 'KIE', 'OPENAI', 'OPENROUTER', 'PIKA', 'RUNWARE', 'XAI'].map((name) => [
    `${name}_API_KEY`,
    KEY,
  ]),
);
const SECRETS = [KEY, PRIVATE_KEY.split('\n')[1]!];

const sandbox = await shareProviderSandbox();
const readLog = keepLog();

drawClipsOnceHere();
beforeEach(() => {
  vi.stubEnv('MORLAVEX_SANDBOX_FILES_URL', sandbox.url.replace('127.0.0.1', 'localhost'));
});

type Call = Awaited<ReturnType<typeof startBackend>>['call'];

/** A person with all keys presses Generate once. */
async function generate(model: string, inputs: object = {}, meanwhile?: (call: Call) => unknown) {
  const { libraryDir, jobs } = createGenerationBench();
  const configDir = join(libraryDir, 'config');
  mkdirSync(configDir);
  const own = { ...KEYS, GOOGLE_VERTEX_SERVICE_ACCOUNT_JSON: SERVICE_ACCOUNT };
  writeFileSync(join(configDir, 'api-keys.json'), JSON.stringify({ own }));
  const { call } = await startBackend(jobs, createAppLocals({ libraryDir, configDir }, {}));
  const isClip = /video|wan|veo|omni/.test(model);
  const identity = { workflowId: 'project', nodeId: 'node', jobId: 'job', runId: 'run' };
  const wishes = { prompt: 'A fox', aspectRatio: '16:9', duration: 5 };
  const answering = call(isClip ? 'generate-video' : 'generate-image', {
    ...identity,
    ...wishes,
    ...inputs,
    [isClip ? 'videoModel' : 'imageModel']: model,
  });
  await meanwhile?.(call);
  const { status, body } = await answering;
  // Some orders are only taken, and asked about later.
  const ask = async () => (await call('generation-status/node?workflowId=project&jobId=job')).body;
  const end = status === 202 ? await vi.waitUntil(async () => ended(await ask()), PATIENCE) : body;
  const told = readLog() + JSON.stringify([body, end]);
  expect(SECRETS.filter((secret) => told.includes(secret))).toEqual([]);
  return { ...(end as { resultUrl?: string; error?: string }), jobs, call };
}

/** As after a killed backend: nothing is left of the order but the row that tells of its task. */
async function findAgain({ jobs, call }: Awaited<ReturnType<typeof generate>>) {
  const { resultUrl, resultUrls, completedAt, ...job } = jobs.getGenerationJob('job')!;
  jobs.saveGenerationJob({ ...job, jobId: 'lost', nodeId: 'other', status: 'running' });
  const ask = async () =>
    (await call('generation-status/other?workflowId=project&jobId=lost')).body.resultUrl;
  return vi.waitUntil(ask, PATIENCE);
}

const PATIENCE = { timeout: 30_000, interval: 50 };
const ended = (state: { status: string }) => state.status !== 'pending' && state;

/** Some services are asked for a task where they take orders. */
const isOrder = ({ notes: { task, asksFor } }: SeenRequest) =>
  task ? task.taskType.endsWith('Inference') : !asksFor;
const countOrders = async ({ order }: Service) =>
  (await sandbox.requests(order)).filter(isOrder).length;

test('each provider is among them', () => {
  const isHere = ({ images, videos = [] }: GenerationProvider) =>
    SERVICES.some(({ model }) => [images, ...videos].some((branch) => branch?.serves(model)));
  expect(GENERATION_PROVIDERS.filter((provider) => !isHere(provider))).toEqual([]);
});

const withTasks = SERVICES.filter(({ look }) => look);

test.each(withTasks)(
  '$model: a result comes when a look is never answered, and again after a crash; foreign hosts see no key',
  async (service) => {
    const { order, look } = service;
    const { timeout } = AbortSignal;
    vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) => timeout(Math.ceil(ms / 100)));
    if (look === order) await sandbox.addFault(order, { delayMs: 1 });
    await sandbox.addFault(look!, { stall: true });
    const generated = await generate(service.model);
    expect(generated.resultUrl).toMatch(/^\/library\//);
    // Files are named by what is in them.
    expect(await findAgain(generated)).toBe(generated.resultUrl);
    expect(await countOrders(service)).toBe(1);
    const files = await sandbox.requests('GET /files/:name');
    expect(files.filter(({ notes }) => notes.authorization)).toEqual([]);
  },
);

const LOST = [
  { drop: true },
  { cut: true },
  { nonsense: true },
  { status: 524 },
  { fail: 500, message: 'Out of order' },
  { status: 503, nonsense: true },
];

/** The models of services that promise to charge nothing for failures which they report themselves. */
const CHARGES_ONLY_RESULTS = /^(?:openrouter|vertex|gemini)-/;

test.each(SERVICES)('$model: an order goes out once, whatever becomes of it', async (service) => {
  const { model, order, empty = {} } = service;
  const meet = async (fault: object) => {
    await sandbox.reset();
    await sandbox.addFault(order, fault);
    const { resultUrl, error = resultUrl } = await generate(model);
    expect(await countOrders(service)).toBe(1);
    return error;
  };
  const key = model.startsWith('vertex-') ? SERVICE_ACCOUNT : KEY;
  expect(await meet({ status: 400, message: `No credit for ${key}` })).toMatch(
    /No credit for \[redacted\]/,
  );
  // Its orders have names before they leave, and are found by them.
  if (model.startsWith('runware-')) {
    for (const fault of [{ cut: true }, { fail: 500 }, { fail: 503 }]) {
      expect([fault, await meet(fault)]).toEqual([fault, expect.stringMatching(/^\/library/)]);
    }
    return;
  }
  for (const fault of [...LOST, ...(empty === 'costs nothing' ? [] : [{ answer: empty }])]) {
    const isFree = 'fail' in fault && CHARGES_ONLY_RESULTS.test(model);
    const money = isFree ? 'Nothing was charged.' : MAY_HAVE_BEEN_CHARGED;
    expect([fault, await meet(fault)]).toEqual([fault, expect.stringContaining(money)]);
  }
});

test.each([
  ['fal-wan-3', 'POST /fal/rest/storage/upload/initiate', { imageBase64: PNG }],
  ['kie-veo3-fast', 'POST /kie-files/api/file-base64-upload', { imageBase64: PNG }],
  ['pika-wan-3', 'POST /pika/v1/media/uploads', { imageBase64: PNG }],
  ['gemini-omni', 'POST /gemini/upload/v1beta/files', { referenceVideos: [CLIP] }],
])('%s: whoever cancels while an input goes up orders nothing', async (model, upload, inputs) => {
  await sandbox.addFault(upload, { delayMs: 600_000, times: 9 });
  const cancel = async (call: Call) => {
    await expect.poll(() => countRequests(sandbox, upload), PATIENCE).toBeGreaterThan(0);
    await call('cancel-generation', { workflowId: 'project', nodeId: 'node', jobId: 'job' });
  };
  expect((await generate(model, inputs, cancel)).error).toBe('Generation cancelled');
  const service = SERVICES.find((one) => one.model === model)!;
  expect(await countOrders(service)).toBe(0);
});
