import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Failure } from '../../shared/failure.ts';
import type { GenerationAnswer, GenerationStatus } from '../../shared/generation-answers.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { EMPTY_DOCUMENT } from '../canvas/model/document.ts';
import { createCanvas } from '../canvas/store.ts';
import { makeNode } from '../canvas/testing.ts';
import { createNodeChanges } from './node-changes.ts';
import { createGenerationRecovery } from './recovery.ts';
import { createGenerationRunner } from './runner.ts';

const TOGETHER = 'gpt-image-2';
const APART = 'morlavex-nano-banana-2-lite';
const START = new Date('2030-01-01T12:00:00Z');

beforeEach(() => {
  vi.useFakeTimers({ now: START });
  for (const level of ['error', 'debug'] as const) {
    vi.spyOn(console, level).mockImplementation(() => {});
  }
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** A window on a saved project, with a backend that answers when the test says so. */
function openWindow(fields: Partial<WorkflowNode> = {}, others: readonly WorkflowNode[] = []) {
  const node = makeNode('a', fields.type ?? 'Image', {
    prompt: 'a fox',
    ...(!fields.type && { imageModel: TOGETHER }),
    ...fields,
  });
  const document = { ...EMPTY_DOCUMENT, nodes: [...others, node] };
  const canvas = createCanvas(document);
  canvas.open(document, { workflowId: 'project', revision: 1 });

  const requests: Record<string, unknown>[] = [];
  const waiting: ((outcome: GenerationAnswer | Error) => void)[] = [];
  const ask = (request: Record<string, unknown>) => {
    requests.push(request);
    return new Promise<GenerationAnswer>((answer, refuse) => {
      waiting.push((outcome) => (outcome instanceof Error ? refuse(outcome) : answer(outcome)));
    });
  };
  let status: GenerationStatus = { status: 'none' };
  const onResults = vi.fn();
  const changeNode = createNodeChanges(canvas);
  const runner = createGenerationRunner({
    canvas,
    changeNode,
    onResults,
    freezeFrame: async ({ videoUrl, timeSeconds }) => ({
      resultUrl: `${videoUrl}-${timeSeconds}.png`,
    }),
    ensureWorkflowSaved: async () => canvas.getState().workflowId,
    generateImage: ask,
    generateVideo: ask,
    takeLastFrame: async ({ resultUrl }) => `${resultUrl}-last.png`,
  });
  const recovery = createGenerationRecovery({
    canvas,
    changeNode,
    isActive: runner.isActive,
    getStatus: async () => status,
    setLiveStatus() {},
    keepLiveStatuses() {},
    onResults,
  });
  recovery.watch();
  const settle = () => vi.advanceTimersByTimeAsync(0);
  return {
    canvas,
    document,
    runner,
    recovery,
    requests,
    onResults,
    node: () => canvas.getNode('a'),
    async press() {
      void runner.start('a');
      await settle();
    },
    async answer(index: number, outcome: GenerationAnswer | Error) {
      waiting[index]?.(outcome);
      await settle();
    },
    backendSays(next: GenerationStatus) {
      status = next;
    },
  };
}

const keys = (urls: readonly (string | undefined)[] = []) =>
  urls.map((url) => url?.replace(/\?t=\d+$/, ''));

test('pressing Generate twice sends one request, and its picture comes after the earlier ones', async () => {
  const { press, answer, requests, node, onResults } = openWindow({
    status: 'success',
    resultUrl: '/old.png',
  });
  await Promise.all([press(), press()]);
  expect(node()).toMatchObject({ status: 'loading', resultUrl: '/old.png' });
  await press();
  expect(requests).toEqual([
    {
      nodeId: 'a',
      workflowId: 'project',
      prompt: 'a fox',
      imageModel: TOGETHER,
      aspectRatio: 'auto',
      variations: 1,
    },
  ]);
  await answer(0, { resultUrl: '/new.png', resultUrls: ['/new.png', '/new2.png'] });
  expect(node()).toMatchObject({ status: 'success', carouselIndex: 1 });
  expect(keys(node()?.resultUrls)).toEqual(['/old.png', '/new.png', '/new2.png']);
  expect(onResults).toHaveBeenCalledTimes(1);
});

test('connected words come first, each once, and stay where they were written', async () => {
  const text = makeNode('t', 'Text', { prompt: 'in the snow' });
  const same = makeNode('same', 'Text', { prompt: 'a fox ' });
  const character = makeNode('c', 'Character', { prompt: 'Rex' });
  const { press, requests, node } = openWindow({ parentIds: ['c', 't', 'same'] }, [
    text,
    same,
    character,
  ]);
  await press();
  expect(requests[0]?.prompt).toBe('in the snow\n\na fox\n\nRex');
  expect(node()?.prompt).toBe('a fox');
});

test('without any words nothing is sent', async () => {
  const { press, requests, node } = openWindow({ prompt: ' ' });
  await press();
  expect(requests).toEqual([]);
  expect(node()).toMatchObject({
    status: 'error',
    errorMessage: expect.stringMatching(/^Cannot generate/),
  });
});

test('of four variations with two failures, two pictures are kept', async () => {
  const { press, answer, requests, node } = openWindow({ imageModel: APART, variationCount: 4 });
  await press();
  expect(requests.map(({ jobId }) => String(jobId).replace(/^.*?:/, ''))).toEqual([
    'variation:1',
    'variation:2',
    'variation:3',
    'variation:4',
  ]);
  expect(new Set(requests.map(({ runId }) => runId)).size).toBe(1);
  await answer(1, new Failure('No'));
  await answer(2, { resultUrl: '/3.png' });
  expect(node()?.imageVariations?.map(({ status }) => status)).toEqual([
    'generating',
    'failed',
    'success',
    'generating',
  ]);
  await answer(0, { resultUrl: '/1.png' });
  await answer(3, new Failure('No'));
  expect(node()).toMatchObject({
    status: 'success',
    errorMessage: 'Some variations failed',
    generationErrorDetails: { providerMessage: 'No' },
  });
  expect(node()?.imageVariations).toBeUndefined();
  expect(keys(node()?.resultUrls)).toEqual(['/1.png', '/3.png']);
});

test('a picture that is there shows while another variation still waits at the service', async () => {
  const { press, answer, node } = openWindow({
    imageModel: APART,
    variationCount: 2,
    resultUrl: '/old.png',
    status: 'success',
  });
  await press();
  await answer(0, { status: 'pending' });
  await answer(1, { resultUrl: '/2.png' });
  expect(node()?.status).toBe('loading');
  expect(keys(node()?.resultUrls)).toEqual(['/old.png', '/2.png']);
});

test('a stopped variation stays stopped, and the other one is kept', async () => {
  const { press, answer, runner, node } = openWindow({ imageModel: APART, variationCount: 2 });
  await press();
  runner.cancel('a', 0);
  expect(node()?.status).toBe('loading');
  await answer(0, { resultUrl: '/1.png' });
  await answer(1, { resultUrl: '/2.png' });
  expect(node()).toMatchObject({
    status: 'success',
    imageVariations: [{ status: 'failed', cancelled: true }, { status: 'success' }],
  });
  expect(keys([node()?.resultUrl])).toEqual(['/2.png']);
});

test('cancelling brings the earlier state back, and a late picture changes nothing', async () => {
  const earlier = { status: 'queued', resultUrl: '/old.png', carouselIndex: 0 } as const;
  const { press, answer, runner, node, onResults } = openWindow(earlier);
  await press();
  runner.cancel('a');
  expect(node()).toMatchObject({ ...earlier, status: 'success' });
  const cancelled = node();
  await answer(0, { resultUrl: '/late.png' });
  expect(node()).toBe(cancelled);
  expect(onResults).not.toHaveBeenCalled();
});

test('a node that is deleted meanwhile comes back with its picture', async () => {
  const { press, answer, canvas, node } = openWindow();
  await press();
  canvas.edit({ kind: 'remove', ids: ['a'] });
  await answer(0, { resultUrl: '/new.png' });
  expect(node()).toBeUndefined();
  canvas.undo();
  expect(node()).toMatchObject({ status: 'success' });
  expect(keys([node()?.resultUrl])).toEqual(['/new.png']);
});

test('nothing is paid for a node that is gone before its request', async () => {
  const { press, canvas, requests } = openWindow();
  const pressed = press();
  canvas.edit({ kind: 'remove', ids: ['a'] });
  await pressed;
  expect(requests).toEqual([]);
});

test('a run of a canvas that was left writes nothing into the one that is open', async () => {
  const { press, answer, canvas, document, node } = openWindow();
  await press();
  canvas.open(document, { workflowId: 'copy', revision: 1 });
  await answer(0, { resultUrl: '/new.png' });
  expect(node()).toMatchObject({ status: 'idle' });
});

test('an image of a moment of a video is taken from it, without a prompt and without paying', async () => {
  const video = makeNode('v', 'Video', { resultUrl: '/clip.mp4' });
  const frame = { selectedVideoFrameTime: 2.5, selectedVideoFrameSourceNodeId: 'v' };
  const { press, requests, node } = openWindow({ prompt: '', parentIds: ['v'], ...frame }, [video]);
  await press();
  expect(requests).toEqual([]);
  expect(node()?.status).toBe('success');
  expect(keys([node()?.resultUrl])).toEqual(['/clip.mp4-2.5.png']);
  expect(node()?.generationInputs).toMatchObject([{ parentNodeId: 'v', sourceTimeSeconds: 2.5 }]);
});

const VIDEO = { videoModel: 'morlavex-gemini-omni-1.1', videoDuration: 4, aspectRatio: '9:16' };

test('a clip starts and ends with its two pictures, and comes after the earlier one', async () => {
  const pictures = ['p', 'q'].map((id) => makeNode(id, 'Image', { resultUrl: `/${id}.png` }));
  const frameInputs: WorkflowNode['frameInputs'] = [
    { nodeId: 'p', order: 'end' },
    { nodeId: 'q', order: 'start' },
  ];
  const earlier = { status: 'success', resultUrl: '/old.mp4', lastFrame: '/old.png' } as const;
  const { press, answer, requests, node, onResults } = openWindow(
    { type: 'Video', ...VIDEO, ...earlier, frameInputs, parentIds: ['p', 'q'] },
    pictures,
  );
  await press();
  expect(requests).toEqual([
    {
      ...{ nodeId: 'a', workflowId: 'project', prompt: 'a fox', videoMode: 'frame-to-frame' },
      ...{ imageBase64: '/q.png', lastFrameBase64: '/p.png' },
      ...{ videoModel: VIDEO.videoModel, duration: 4, aspectRatio: '9:16' },
    },
  ]);
  await answer(0, { resultUrl: '/new.mp4' });
  expect(node()).toMatchObject({
    ...{ status: 'success', carouselIndex: 1, resultAspectRatio: '9/16' },
    lastVideoGenerationSettings: { prompt: 'a fox', videoDuration: 4, frameInputs },
    generationInputs: [
      { parentNodeId: 'q', role: 'start-frame' },
      { parentNodeId: 'p', role: 'end-frame' },
    ],
  });
  expect(keys([node()?.resultUrl])).toEqual(['/new.mp4']);
  expect(keys(node()?.resultUrls)).toEqual(['/old.mp4', '/new.mp4']);
  expect(node()?.lastFrame).toBeUndefined();
  expect(onResults).toHaveBeenCalledTimes(1);
});

test('nothing is paid for a clip that would leave out what is connected', async () => {
  const pictures = ['p', 'q'].map((id) => makeNode(id, 'Image', { resultUrl: `/${id}.png` }));
  const fields = { ...VIDEO, videoModel: 'morlavex-veo-3.1-lite', parentIds: ['p', 'q'] };
  const { press, requests, node } = openWindow({ type: 'Video', ...fields }, pictures);
  await press();
  expect(requests).toEqual([]);
  expect(node()?.errorMessage).toBe('Video Lite can’t use all that is connected.');
});

test('a clip that its model cannot extend goes on from the last frame, in the same shape', async () => {
  const clip = makeNode('v', 'Video', { resultUrl: '/v.mp4', resultAspectRatio: '1080/1920' });
  const { press, requests } = openWindow(
    {
      ...{ type: 'Video', ...VIDEO, videoModel: 'morlavex-gemini-omni' },
      ...{ aspectRatio: '16:9', parentIds: ['v'] },
    },
    [clip],
  );
  await press();
  expect(requests).toMatchObject([
    { videoMode: 'standard', imageBase64: '/v.mp4-last.png', aspectRatio: '9:16' },
  ]);
  expect(requests[0]).not.toHaveProperty('motionReferenceUrl');
});

test('a clip that a later session finds is shown, and gives its own picture to others', async () => {
  const { press, answer, node, backendSays } = openWindow({
    ...{ type: 'Video', ...VIDEO, status: 'success' },
    ...{ resultUrl: '/old.mp4', lastFrame: '/old.png' },
  });
  await press();
  await answer(0, { status: 'pending' });
  backendSays({ status: 'success', resultUrl: '/new.mp4', generationStartedAt: after(1) });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(keys([node()?.resultUrl])).toEqual(['/new.mp4']);
  expect(node()).toMatchObject({ status: 'success', carouselIndex: 1, lastFrame: undefined });
});

test('a failure says what happened and which run it was', async () => {
  const { press, answer, node } = openWindow();
  await press();
  await answer(0, new Failure('{"error":{"message":"The prompt is too long."}}', { code: 'LONG' }));
  expect(node()).toMatchObject({
    status: 'error',
    errorMessage: 'The prompt is too long.',
    generationErrorDetails: { workflowId: 'project', modelId: TOGETHER, code: 'LONG' },
  });
});

const after = (seconds: number) => new Date(START.getTime() + seconds * 1000).toISOString();

test('a pending answer is followed until the picture is there', async () => {
  const { press, answer, node, runner, backendSays } = openWindow();
  await press();
  backendSays({ status: 'pending', generationStartedAt: after(1) });
  await answer(0, { status: 'pending' });
  expect(runner.isActive('a')).toBe(false);
  await vi.advanceTimersByTimeAsync(15_000);
  expect(node()?.status).toBe('loading');
  backendSays({ status: 'success', resultUrl: '/new.png', generationStartedAt: after(1) });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(node()).toMatchObject({
    status: 'success',
    generationRecoveryLabel: 'Recovered result',
  });
  expect(keys([node()?.resultUrl])).toEqual(['/new.png']);
});

test('a job that is taken up again after a restart brings what it made since', async () => {
  const { press, answer, node, backendSays } = openWindow();
  await press();
  await answer(0, { status: 'pending', generationStartedAt: after(-60) });
  backendSays({ status: 'success', resultUrl: '/new.png', generationStartedAt: after(-60) });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(keys([node()?.resultUrl])).toEqual(['/new.png']);
});

test('what the backend says of an earlier run does not end the one that is under way', async () => {
  const { press, answer, node, backendSays } = openWindow();
  backendSays({ status: 'error', errorMessage: 'Old', updatedAt: after(-60) });
  await press();
  await vi.advanceTimersByTimeAsync(20_000);
  expect(node()?.status).toBe('loading');
  await answer(0, { resultUrl: '/new.png' });
  expect(node()?.status).toBe('success');
});

test('a project that opens again takes up what went on without it', async () => {
  const { recovery, node, backendSays } = openWindow({ generationSettledAt: START.getTime() });
  backendSays({ status: 'pending', generationStartedAt: after(5) });
  await recovery.resume();
  expect(node()?.status).toBe('loading');
  backendSays({ status: 'success', resultUrl: '/new.png', generationStartedAt: after(5) });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(node()?.status).toBe('success');
});

test.each<{ what: string; status: GenerationStatus; isTakenUp: boolean; now: string }>([
  {
    what: 'goes on',
    status: { status: 'pending', generationStartedAt: after(5) },
    isTakenUp: true,
    now: 'loading',
  },
  {
    what: 'was never sent',
    status: { status: 'success', resultUrl: '/old.png', generationStartedAt: after(-60) },
    isTakenUp: false,
    now: 'queued',
  },
  { what: 'is unknown', status: { status: 'none' }, isTakenUp: false, now: 'queued' },
])('a queued request of an earlier session that $what', async ({ status, isTakenUp, now }) => {
  const { recovery, node, backendSays } = openWindow({ status: 'queued' });
  backendSays(status);
  expect(await recovery.takeUp('a', START.getTime())).toBe(isTakenUp);
  expect(node()?.status).toBe(now);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(node()?.status).toBe(now);
});
