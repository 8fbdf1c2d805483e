import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { createGenerationService } from '../server/services/generation/index.ts';
import { createGenerationBench } from '../server/testing/generation-bench.ts';
import type { ProviderGeneration } from '../shared/workflow-node.ts';
import { shareProviderSandbox } from './kit/provider-sandbox.ts';

/** Nobody has to wait between two looks at a task. */
vi.mock('node:timers/promises', async (importOriginal) => {
  const timers = await importOriginal<typeof import('node:timers/promises')>();
  const setTimeout: typeof timers.setTimeout = (ms, ...rest) =>
    timers.setTimeout(Math.min(ms ?? 0, 20), ...rest);
  return { ...timers, setTimeout };
});

const INTERACT = 'POST /gemini/v1beta/interactions';
const SUBMIT = 'POST /fal/queue/*endpoint';
const RUNWARE = 'POST /runware/v1';

const sandbox = await shareProviderSandbox();

beforeEach(() => {
  for (const level of ['log', 'warn', 'error'] as const) {
    vi.spyOn(console, level).mockImplementation(() => {});
  }
});

function setUp() {
  const bench = createGenerationBench();
  const { jobs, settings, call } = bench;
  Object.assign(settings, { GEMINI_API_KEY: 'sandbox-key', FAL_API_KEY: 'sandbox-key' });
  settings.RUNWARE_API_KEY = 'sandbox-key';
  const service = createGenerationService({ jobs });
  return {
    bench,
    service,
    async generate(body: object) {
      const request = { workflowId: 'w', nodeId: 'n', prompt: 'A fox', ...body };
      return call(service.generateVideoHandler, { body: request });
    },
  };
}

test('a recording is edited, and what came of it is edited again where it was made', async () => {
  const { bench, generate } = setUp();
  const recording = join(bench.settings.VIDEOS_DIR, 'take.mov');
  const source = ['-f', 'lavfi', '-i', 'color=teal:size=64x64:duration=1'];
  execFileSync('ffmpeg', ['-v', 'error', ...source, recording]);

  const edit = { videoModel: 'gemini-omni', videoMode: 'video-edit', resolution: '360p' };
  const first = await generate({ ...edit, motionReferenceUrl: '/library/videos/take.mov' });
  expect(first).toMatchObject({ status: 200, body: { providerTaskKind: 'interactions' } });
  const { resultUrl, providerTaskId } = first.body;
  const second = await generate({ ...edit, motionReferenceUrl: resultUrl });
  expect(second).toMatchObject({ status: 200 });

  const bodies = (await sandbox.requests(INTERACT)).map(({ notes }) => notes.body);
  expect(bodies).toMatchObject([
    { input: [{ type: 'video', mime_type: 'video/quicktime' }, { type: 'text' }] },
    { input: [{ type: 'text' }], previous_interaction_id: providerTaskId },
  ]);
});

test('a draft becomes the film that it promised', async () => {
  const { generate } = setUp();
  const draft = await generate({ nodeId: 'draft', videoModel: 'fal-flux-3-video-draft' });
  const enhance = { videoMode: 'draft-enhance', motionReferenceUrl: draft.body.resultUrl };
  const film = await generate({ ...enhance, videoModel: 'fal-flux-3-video' });
  expect(film).toMatchObject({ status: 200, body: { providerGeneration: { providerId: 'fal' } } });
  const submissions = await sandbox.requests(SUBMIT);
  const { draftId } = draft.body.providerGeneration as ProviderGeneration;
  expect(draftId).toMatch(/^http/);
  expect(submissions.at(-1)?.notes).toEqual({
    endpoint: 'blackforestlabs/flux-3/draft-enhance',
    input: { draft_cache_url: draftId },
  });
});

test('a draft of Runware, too, also when its order had to be recovered', async () => {
  const { bench, service, generate } = setUp();
  const order = { nodeId: 'draft', jobId: 'draft', videoModel: 'runware-flux-3-video-draft' };
  await sandbox.addFault(RUNWARE, { cut: true });
  expect(await generate(order)).toMatchObject({ status: 202, body: { phase: 'reconnecting' } });
  const recover = async () => {
    await service.reconcileRecoverableGenerationJobs(bench.settings);
    return (await generate(order)).status;
  };
  await expect.poll(recover).toBe(200);
  const draft = await generate(order);
  const enhance = { videoMode: 'draft-enhance', motionReferenceUrl: draft.body.resultUrl };
  const film = await generate({ ...enhance, duration: 5, videoModel: 'runware-flux-3-video' });
  expect(film).toMatchObject({ status: 200, body: { providerCost: 0.02 } });
  const tasks = (await sandbox.requests(RUNWARE)).map(({ notes }) => notes.task);
  const { draftId } = draft.body.providerGeneration as ProviderGeneration;
  const orders = tasks.filter(({ taskType }) => taskType === 'videoInference');
  expect(orders).toMatchObject([
    { settings: { draft: true } },
    { inputs: { draftCache: draftId } },
  ]);
});

test('a video whose host is out of order arrives later, and is paid for once', async () => {
  const { bench, service, generate } = setUp();
  const earlier = (await sandbox.requests(SUBMIT)).length;
  await sandbox.addFault('GET /files/:name', { status: 502, times: 3 });
  const request = { jobId: 'job', videoModel: 'fal-wan-3', resolution: '480p', duration: 2 };
  const pending = { status: 'pending', phase: 'reconnecting' };
  expect(await generate(request)).toMatchObject({ status: 202, body: pending });
  await service.reconcileRecoverableGenerationJobs(bench.settings);
  expect(await generate(request)).toMatchObject({ status: 200, body: { status: 'success' } });
  expect(bench.files('videos').filter((name) => name.endsWith('.mp4'))).toHaveLength(1);
  expect(await sandbox.requests(SUBMIT)).toHaveLength(earlier + 1);
});
