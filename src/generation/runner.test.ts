import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Failure } from '../../shared/failure.ts';
import type { GenerationAnswer, GenerationStatus } from '../../shared/generation-answers.ts';
import { ALL_MODEL_IDS } from '../../shared/providers.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { makeNode } from '../../tests/kit/make-node.ts';
import { connectNodes } from '../document/changes/connecting.ts';
import { combineNodes, splitNode } from '../document/changes/stack-changes.ts';
import { EMPTY_DOCUMENT } from '../document/document.ts';
import { indexNodes } from '../document/node-index.ts';
import { getMediaUrl } from '../document/results/shown-picture.ts';
import { showVideoResult } from '../document/results/video-results.ts';
import { switchImageStackIndex } from '../document/stacks/image-stacks.ts';
import { createCanvas } from '../document/store.ts';
import { describeReplacement, useReplacedModels } from '../models/replaced-models.ts';
import { buildImageRequest } from './image-request.ts';
import { createNodeChanges } from './node-changes.ts';
import { createGenerationRecovery } from './recovery.ts';
import { createGenerationRunner } from './runner.ts';
import { getVideoInputs } from './video-inputs.ts';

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
function openWindow(
  fields: Partial<WorkflowNode> = {},
  others: readonly WorkflowNode[] = [],
  activeModelIds: readonly string[] = ALL_MODEL_IDS,
) {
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
  let status: GenerationStatus | Error = { status: 'none' };
  const asked: (string | undefined)[] = [];
  const onResults = vi.fn();
  const cancelGeneration = vi.fn(async (_order: object) => {});
  const changeNode = createNodeChanges(canvas);
  const runner = createGenerationRunner({
    canvas,
    changeNode,
    onResults,
    freezeFrame: async ({ videoUrl, timeSeconds }) => ({
      resultUrl: `${videoUrl}-${timeSeconds}.png`,
      sourceTimeSeconds: timeSeconds,
    }),
    activeModelIds: () => new Set(activeModelIds),
    ensureWorkflowSaved: async () => canvas.getState().workflowId,
    generateImage: ask,
    generateVideo: ask,
    cancelGeneration,
    takeLastFrame: async ({ resultUrl }) => `${resultUrl}-last.png`,
    trimVideo: async ({ videoUrl, startTime, endTime }) => ({
      url: `${videoUrl}-${startTime}-${endTime}`,
    }),
    trimAudio: async ({ audioUrl, startTime, endTime }) => ({
      url: `${audioUrl}-${startTime}-${endTime}`,
    }),
  });
  const recovery = createGenerationRecovery({
    canvas,
    changeNode,
    isActive: runner.isActive,
    getStatus: async (_nodeId, _workflowId, jobId) => {
      asked.push(jobId);
      if (status instanceof Error) throw status;
      return status;
    },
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
    asked,
    cancelGeneration,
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
    backendSays(next: GenerationStatus | Error) {
      status = next;
    },
    /** As the queue does it. */
    remove() {
      const jobId = canvas.getNode('a')?.generationJobId ?? '';
      canvas.edit({ kind: 'remove', ids: ['a'] });
      runner.abandon('a', jobId);
    },
  };
}

const keys = (urls: readonly (string | undefined)[] = []) =>
  urls.map((url) => url?.replace(/\?t=\d+$/, ''));

test('a style is made anew from the picture it shows, and puts the new one in its place', async () => {
  const light = makeNode('light', 'Image', { status: 'success', resultUrl: '/light.png' });
  const { press, answer, requests, node } = openWindow(
    {
      type: 'Style',
      status: 'success',
      imageModel: TOGETHER,
      parentIds: ['light'],
      resultUrls: ['/ink.png', '/wash.png', '/line.png'],
      carouselIndex: 1,
    },
    [light],
  );
  await press();
  expect(requests).toMatchObject([
    { imageBase64: ['/wash.png', '/light.png'], aspectRatio: '1024x1024', variations: 1 },
  ]);
  await answer(0, { status: 'success', resultUrl: '/oil.png' });
  expect(keys(node()?.resultUrls)).toEqual(['/ink.png', '/oil.png', '/line.png']);
  expect(keys([node()?.resultUrl])).toEqual(['/oil.png']);
  expect(node()).toMatchObject({ status: 'success', carouselIndex: 1 });
  expect(node()).not.toHaveProperty('generationInputs');
});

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
      jobId: expect.any(String),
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

test('a node is sent with what it can run with, and says who pays', async () => {
  const { press, requests, node } = openWindow(
    { imageModel: 'gemini-pro', resolution: '4K', aspectRatio: '17:9' },
    [],
    ['morlavex-nano-banana-2-lite'],
  );
  await press();
  const sent = { imageModel: 'morlavex-nano-banana-2-lite', resolution: '1K', aspectRatio: '16:9' };
  expect(requests).toMatchObject([sent]);
  expect(node()).toMatchObject(sent);
  const noInputs = { mode: 'text-to-video', inputs: [] } as const;
  const replacement = useReplacedModels.getState().a!;
  expect(describeReplacement(replacement, noInputs, new Set())).toBe(
    'Nano Banana Pro needs your own Google key. Image Lite takes its place. Your Morlavex account pays for it.',
  );
});

test('without any words nothing is sent, and the card still says so once the project is reopened', async () => {
  const earlier = { prompt: ' ', status: 'success', resultUrl: '/old.png' } as const;
  const { press, requests, node, canvas, document, recovery } = openWindow(earlier);
  await press();
  expect(requests).toEqual([]);
  const failure = { status: 'error', errorMessage: expect.stringMatching(/^Cannot generate/) };
  expect(node()).toMatchObject(failure);

  const { errorMessage, ...kept } = node()!;
  canvas.open({ ...document, nodes: [{ ...kept, status: 'success' }] }, { workflowId: 'project' });
  await recovery.resume();
  expect(node()).toMatchObject(failure);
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

test('a variation whose answer was lost is waited for, and joins the other one', async () => {
  const { press, answer, node, backendSays } = openWindow({ imageModel: APART, variationCount: 2 });
  await press();
  await answer(0, new Failure('Morlavex was interrupted.', { code: 'INTERRUPTED' }));
  await answer(1, { resultUrl: '/2.png' });
  expect(node()?.status).toBe('loading');
  backendSays({ status: 'success', resultUrl: '/1.png', resultUrls: ['/1.png', '/2.png'] });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(node()).toMatchObject({ status: 'success', errorMessage: undefined });
  expect(keys(node()?.resultUrls)).toEqual(['/2.png', '/1.png']);
});

test('an order that never got through says so', async () => {
  const { press, answer, node } = openWindow();
  await press();
  await answer(0, new Failure('Morlavex was interrupted.', { code: 'INTERRUPTED' }));
  await vi.advanceTimersByTimeAsync(10_000);
  expect(node()).toMatchObject({
    status: 'error',
    errorMessage: expect.stringContaining('nothing was charged'),
  });
});

test('a stopped variation stays stopped, and the other one is kept', async () => {
  const { press, answer, runner, node, requests, cancelGeneration } = openWindow({
    imageModel: APART,
    variationCount: 2,
  });
  await press();
  runner.cancel('a', 0);
  expect(node()?.status).toBe('loading');
  // The other one's order goes on.
  expect(cancelGeneration.mock.calls).toMatchObject([[{ jobId: requests[0]?.jobId }]]);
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

test.each([[], ['/old.png']])(
  'cancelling keeps the pictures that have come, after %j',
  async (...old) => {
    const earlier = old.length > 0 ? ({ status: 'success', resultUrl: old[0] } as const) : {};
    const { press, answer, runner, node, onResults } = openWindow({
      imageModel: APART,
      variationCount: 4,
      ...earlier,
    });
    await press();
    await answer(2, { resultUrl: '/3.png' });
    await answer(0, { resultUrl: '/1.png' });
    runner.cancel('a');
    expect([node()?.status, node()?.imageVariations]).toEqual(['success', undefined]);
    expect(keys(node()?.resultUrls)).toEqual([...old, '/1.png', '/3.png']);
    // Their shapes are measured.
    expect(onResults).toHaveBeenCalledOnce();
  },
);

test('once the last variation is stopped, the node can be made again', async () => {
  const { press, answer, runner, node, requests } = openWindow({
    imageModel: APART,
    variationCount: 2,
  });
  await press();
  await answer(0, { resultUrl: '/1.png' });
  runner.cancel('a', 1);
  expect(node()).toMatchObject({ status: 'success', carouselSettings: [{ prompt: 'a fox' }] });
  await press();
  expect(requests).toHaveLength(4);
});

test('a success ends what was said of its order before', async () => {
  const { press, answer, canvas, node } = openWindow();
  await press();
  const generationErrorDetails = { message: 'Queue job failed during generation.' };
  canvas.amend({ kind: 'patch', id: 'a', patch: { status: 'error', generationErrorDetails } });
  await answer(0, { resultUrl: '/new.png' });
  expect(node()).toMatchObject({ status: 'success', generationErrorDetails: undefined });
});

test('what was connected to a picture of a combination stays with it when others are made', async () => {
  const other = makeNode('b', 'Image', { resultUrl: '/b.png', calloutCode: '2' });
  const child = makeNode('child', 'Image', { calloutCode: '3' });
  const own = { status: 'success', resultUrl: '/a.png', calloutCode: '1' } as const;
  const { press, answer, canvas } = openWindow(own, [other, child]);
  canvas.edit(combineNodes(['a', 'b'], canvas.getState().nodes)?.changes ?? []);
  await press();
  canvas.edit(connectNodes(['a'], 'child', canvas.getState().nodes));
  await answer(0, { resultUrl: '/new.png' });
  const leafTo = (index: number) =>
    canvas.edit({
      kind: 'replace',
      nodes: switchImageStackIndex(canvas.getState().nodes, 'a', index),
    });
  const parents = [0, 1, 2].map((index) => {
    leafTo(index);
    return canvas.getNode('child')?.parentIds;
  });
  expect(parents).toEqual([['a'], [], ['a']]);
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
  const { press, remove, canvas, requests, node } = openWindow();
  const pressed = press();
  remove();
  await pressed;
  expect(requests).toEqual([]);
  canvas.undo();
  expect(node()?.status).toBe('idle');
  await press();
  expect(requests).toHaveLength(1);
});

test.each([
  { what: 'a picture', fields: {}, isBack: false },
  { what: 'a picture that undo has brought back', fields: {}, isBack: true },
  { what: 'two pictures', fields: { imageModel: APART, variationCount: 2 }, isBack: false },
] as const)('an order that ends with its node leaves no failure: $what', async (order) => {
  const { press, answer, remove, canvas, requests, node, cancelGeneration } = openWindow({
    status: 'success',
    resultUrl: '/old.png',
    ...order.fields,
  });
  await press();
  const jobId = node()?.generationJobId;
  remove();
  expect(cancelGeneration.mock.calls).toMatchObject([[{ nodeId: 'a', jobId }]]);
  if (order.isBack) canvas.undo();
  const sent = requests.length;
  for (const index of requests.keys()) await answer(index, new Failure('Generation cancelled'));
  if (!order.isBack) canvas.undo();
  expect(node()).toMatchObject({ status: 'success', resultUrl: '/old.png' });
  expect(node()?.errorMessage).toBeUndefined();
  await press();
  expect(requests).toHaveLength(2 * sent);
});

const madeBy = (modelId: string, interactionId: string) => ({
  providerGeneration: { providerId: 'google', modelId, interactionId },
});

test('a service goes on from the clip that is shown, not from the latest one', async () => {
  const { press, answer, canvas, node } = openWindow({ type: 'Video', ...VIDEO });
  for (const [index, name] of ['first', 'second'].entries()) {
    await press();
    await answer(index, { resultUrl: `/${name}.mp4`, ...madeBy('gemini-omni', name) });
  }
  const sentForEdit = () => {
    const edit = makeNode('edit', 'Video', { parentIds: ['a'], videoMode: 'video-edit' });
    const sent = getVideoInputs(edit, indexNodes([...canvas.getState().nodes, edit]));
    return [...keys([sent.motionReferenceUrl]), sent.motionReferenceProviderGeneration];
  };
  const of = (name: string) => [`/${name}.mp4`, expect.objectContaining({ interactionId: name })];
  expect(sentForEdit()).toEqual(of('second'));
  const patch = showVideoResult(node()?.resultUrls ?? [], 0);
  canvas.edit({ kind: 'patch', id: 'a', patch });
  expect(sentForEdit()).toEqual(of('first'));
});

test('of several pictures, a service goes on from the one that is shown', async () => {
  const model = 'gemini-pro';
  const { press, answer, canvas } = openWindow({ imageModel: model, variationCount: 2 });
  await press();
  for (const index of [1, 0]) {
    await answer(index, { resultUrl: `/${index}.png`, ...madeBy(model, `picture ${index}`) });
  }
  const child = makeNode('child', 'Image', { parentIds: ['a'], imageModel: model });
  for (const carouselIndex of [0, 1]) {
    canvas.edit({ kind: 'patch', id: 'a', patch: { carouselIndex } });
    const nodes = indexNodes([...canvas.getState().nodes, child]);
    expect(buildImageRequest(child, nodes, { prompt: '', images: [] })).toMatchObject({
      previousInteractionId: `picture ${carouselIndex}`,
    });
  }
});

const PICTURES = ['/1.png', '/2.png', '/3.png', '/4.png'];
const FOUR: Partial<WorkflowNode> = {
  status: 'success',
  calloutCode: '1',
  carouselIndex: 0,
  resultUrl: '/1.png',
  resultUrls: PICTURES,
};

test.each([TOGETHER, APART])(
  'undoing a split keeps all pictures and the new one: %s',
  async (imageModel) => {
    const variationCount = imageModel === APART ? 2 : 1;
    const { press, answer, canvas, node } = openWindow({ ...FOUR, imageModel, variationCount });
    canvas.edit(splitNode('a', canvas.getDocument())?.changes ?? []);
    expect(canvas.getState().nodes).toHaveLength(4);
    await press();
    await answer(0, { resultUrl: '/new.png' });
    if (variationCount === 2) await answer(1, { resultUrl: '/new2.png' });
    canvas.undo();
    const added = variationCount === 2 ? ['/new.png', '/new2.png'] : ['/new.png'];
    expect(keys(node()?.resultUrls)).toEqual([...PICTURES, ...added]);
  },
);

test('undoing a combination gives the new picture to the node alone, without those of the others', async () => {
  const other = makeNode('b', 'Image', { resultUrl: '/b.png', calloutCode: '2' });
  const own = { status: 'success', resultUrl: '/a.png', calloutCode: '1' } as const;
  const { press, answer, canvas, node } = openWindow(own, [other]);
  canvas.edit(combineNodes(['a', 'b'], canvas.getState().nodes)?.changes ?? []);
  await press();
  await answer(0, { resultUrl: '/new.png' });
  expect(keys(node()?.resultUrls)).toEqual(['/a.png', '/b.png', '/new.png']);
  canvas.undo();
  expect(keys(node()?.resultUrls)).toEqual(['/a.png', '/new.png']);
});

test('cancelling after a split leaves the pictures that undo brings back', async () => {
  const { press, canvas, runner, node } = openWindow(FOUR);
  canvas.edit(splitNode('a', canvas.getDocument())?.changes ?? []);
  await press();
  runner.cancel('a');
  expect(node()).toMatchObject({ status: 'success', resultUrl: '/1.png', resultUrls: undefined });
  canvas.undo();
  expect(node()).toMatchObject(FOUR);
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
  const frame = {
    selectedVideoFrameTime: 2.5,
    selectedVideoFrameSourceNodeId: 'v',
    selectedVideoFrameUrl: '/earlier-clip.png',
  };
  const { press, requests, node } = openWindow({ prompt: '', parentIds: ['v'], ...frame }, [video]);
  await press();
  expect(requests).toEqual([]);
  expect(node()?.status).toBe('success');
  const shown = [node()?.resultUrl, node()?.selectedVideoFrameUrl];
  expect(keys(shown)).toEqual(['/clip.mp4-2.5.png', '/clip.mp4-2.5.png']);
  expect(node()?.generationInputs).toMatchObject([{ parentNodeId: 'v', sourceTimeSeconds: 2.5 }]);
});

const VIDEO = {
  videoModel: 'morlavex-gemini-omni-1.1',
  resolution: '720p',
  videoDuration: 4,
  aspectRatio: '9:16',
};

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
      nodeId: 'a',
      workflowId: 'project',
      jobId: expect.any(String),
      prompt: 'a fox',
      videoMode: 'frame-to-frame',
      imageBase64: '/q.png',
      lastFrameBase64: '/p.png',
      videoModel: VIDEO.videoModel,
      resolution: '720p',
      duration: 4,
      aspectRatio: '9:16',
    },
  ]);
  await answer(0, { resultUrl: '/new.mp4' });
  expect(node()).toMatchObject({
    status: 'success',
    carouselIndex: 1,
    resultAspectRatio: '9/16',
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
  const { press, requests, node } = openWindow({ type: 'Video', ...fields }, pictures, []);
  await press();
  expect(requests).toEqual([]);
  expect(node()?.errorMessage).toBe('Video Lite can’t use all that is connected.');
});

test('a clip that its model cannot extend goes on from the last frame, in the same shape', async () => {
  const clip = makeNode('v', 'Video', { resultUrl: '/v.mp4', resultAspectRatio: '1080/1920' });
  const { press, requests } = openWindow(
    {
      type: 'Video',
      ...VIDEO,
      videoModel: 'morlavex-gemini-omni',
      aspectRatio: '16:9',
      parentIds: ['v'],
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
    type: 'Video',
    ...VIDEO,
    status: 'success',
    resultUrl: '/old.mp4',
    lastFrame: '/old.png',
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

test('an order that is stopped while the node only waits for it leaves no failure', async () => {
  const { press, answer, node, backendSays } = openWindow();
  await press();
  await answer(0, { status: 'pending' });
  backendSays({ status: 'error', errorMessage: 'Generation cancelled', updatedAt: after(1) });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(node()).toMatchObject({ status: 'idle', generationJobId: undefined });
  expect(node()?.errorMessage).toBeUndefined();
});

test('what keeps an order from going out is asked for every second until it is out', async () => {
  const { press, asked, backendSays } = openWindow();
  await press();
  backendSays({ status: 'pending', phase: 'preparing' });
  await vi.advanceTimersByTimeAsync(1000);
  backendSays({ status: 'pending', phase: 'generating' });
  await vi.advanceTimersByTimeAsync(5000);
  expect(asked).toHaveLength(3);
});

test('a node whose answer was lost goes on asking for its own order, and shows its result', async () => {
  const { canvas, press, answer, node, requests, asked, backendSays } = openWindow();
  await press();
  await answer(0, new Failure('Stopped waiting', { code: 'DESKTOP_GENERATION_WAIT_TIMEOUT' }));
  expect(node()?.status).toBe('loading');
  // Saved as a copy, the canvas belongs to another project than the order.
  canvas.saved({ workflowId: 'copy', revision: 1, version: canvas.getState().version });
  backendSays({ status: 'success', resultUrl: '/new.png', generationStartedAt: after(-600) });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(new Set(asked)).toEqual(new Set([requests[0]?.jobId]));
  expect(node()).toMatchObject({ status: 'success', errorMessage: undefined });
  expect(keys([node()?.resultUrl])).toEqual(['/new.png']);
});

test('a failure stays through a restart, until its own order brings a result after all', async () => {
  const details = { jobId: 'job', message: 'The service is busy.' };
  const { recovery, node, backendSays } = openWindow({ generationErrorDetails: details });
  backendSays({ status: 'error', errorMessage: 'Other words' });
  await recovery.resume();
  expect(node()).toMatchObject({ status: 'error', errorMessage: 'The service is busy.' });

  const later = openWindow({ generationErrorDetails: details });
  later.backendSays({ status: 'success', resultUrl: '/new.png' });
  await later.recovery.resume();
  expect(later.node()).toMatchObject({ status: 'success', errorMessage: undefined });
});

test('a run that is given up is cancelled at the backend, and what still comes changes nothing', async () => {
  const { press, answer, node, runner, requests, cancelGeneration } = openWindow();
  await press();
  runner.cancel('a');
  const [{ jobId } = {}] = requests;
  expect(cancelGeneration).toHaveBeenCalledWith({ nodeId: 'a', workflowId: 'project', jobId });
  await answer(0, { resultUrl: '/late.png' });
  expect(node()).toMatchObject({ status: 'idle', generationJobId: undefined });
});

test('an order of an earlier session is cancelled before the node knows of it', () => {
  const { node, runner, cancelGeneration } = openWindow({ status: 'queued' });
  runner.cancel('a', undefined, 'job');
  expect(cancelGeneration.mock.calls).toMatchObject([[{ nodeId: 'a', jobId: 'job' }]]);
  expect(node()?.status).toBe('idle');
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

test('an order that still goes on is asked for whenever its project opens', async () => {
  const { canvas, document, recovery, node, backendSays } = openWindow({ generationJobId: 'job' });
  backendSays({ status: 'pending', generationStartedAt: after(-5) });
  await recovery.resume();
  expect(node()?.status).toBe('loading');
  canvas.open(document, { workflowId: 'project', revision: 1 });
  expect(node()?.status).not.toBe('loading');
  await recovery.resume();
  expect(node()?.status).toBe('loading');
});

test('what is answered while the project opens once more is asked for again', async () => {
  const { canvas, document, recovery, node, backendSays } = openWindow();
  backendSays({ status: 'error', errorMessage: 'The service is busy.', updatedAt: after(-5) });
  const first = recovery.resume();
  canvas.open(document, { workflowId: 'project', revision: 1 });
  await first;
  await recovery.resume();
  expect(node()).toMatchObject({ status: 'error', errorMessage: 'The service is busy.' });
});

test('what comes of an earlier order does not end the wait for a new one', async () => {
  const { recovery, node, backendSays } = openWindow({ status: 'queued' });
  backendSays({ status: 'error', errorMessage: 'Old', updatedAt: after(-60) });
  await recovery.resume();
  expect(node()).toMatchObject({ status: 'queued' });
  const other = openWindow({ status: 'queued' });
  other.backendSays({ status: 'success', resultUrl: '/old.png', generationStartedAt: after(-60) });
  await other.recovery.resume();
  expect(other.node()?.status).toBe('queued');
  expect(keys([other.node()?.resultUrl])).toEqual(['/old.png']);
});

test('a project that opens before the backend can answer asks again', async () => {
  const { recovery, node, backendSays } = openWindow();
  backendSays(new Error('It is still starting'));
  void recovery.resume();
  await vi.advanceTimersByTimeAsync(0);
  backendSays({ status: 'error', errorMessage: 'Morlavex was closed.', updatedAt: after(-60) });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(node()?.errorMessage).toBe('Morlavex was closed.');
});

test.each<{
  what: string;
  status: GenerationStatus;
  isWanted?: boolean;
  isTakenUp: boolean;
  now: string;
}>([
  {
    what: 'goes on',
    status: { status: 'pending', generationStartedAt: after(5) },
    isTakenUp: true,
    now: 'loading',
  },
  { what: 'is unknown', status: { status: 'none' }, isTakenUp: false, now: 'queued' },
  {
    what: 'was given up for another one',
    status: { status: 'none' },
    isWanted: false,
    isTakenUp: true,
    now: 'queued',
  },
])(
  'a queued request of an earlier session that $what',
  async ({ status, isWanted = true, isTakenUp, now }) => {
    const { recovery, node, backendSays } = openWindow({ status: 'queued' });
    backendSays(status);
    expect(await recovery.takeUp('a', { jobId: 'job', isWanted: () => isWanted })).toBe(isTakenUp);
    expect(node()?.status).toBe(now);
    await vi.advanceTimersByTimeAsync(10_000);
    expect(node()?.status).toBe(now);
  },
);

const CLIP = makeNode('clip', 'Video', {
  status: 'success',
  resultUrl: 'app://library/videos/a.mp4',
});
const SOUND = makeNode('sound', 'Audio', { status: 'success', resultUrl: '/library/audios/a.wav' });

test.each([
  ['Video Trim', '/library/videos/a.mp4'],
  ['Audio Trim', '/library/audios/a.wav'],
] as const)('a %s hands on the range that it names, also after undo', async (type, source) => {
  const fields = { type, prompt: '', parentIds: ['clip', 'sound'], trimStart: 1, trimEnd: 3 };
  const { canvas, node, press } = openWindow(fields, [CLIP, SOUND]);
  const cut = () => getMediaUrl(node()!)?.replace(/\?t=\d+$/, '');
  expect(cut()).toBeUndefined();
  await press();
  expect(cut()).toBe(`${source}-1-3`);
  canvas.edit({ kind: 'patch', id: 'a', patch: { trimStart: 2 } });
  await press();
  expect(cut()).toBe(`${source}-2-3`);
  canvas.undo();
  expect([node()?.trimStart, cut()]).toEqual([1, `${source}-1-3`]);
});

test.each([
  [{ parentIds: ['clip'], trimStart: 2, trimEnd: 2 }, 'trimStart must be less than trimEnd.'],
  [{ parentIds: ['clip'] }, 'trimStart must be less than trimEnd.'],
  [{ parentIds: ['sound'], trimEnd: 2 }, 'source video has no result.'],
])('a trim with %j says why it can’t be cut', async (fields, reason) => {
  const { node, press } = openWindow({ type: 'Video Trim', prompt: '', ...fields }, [CLIP, SOUND]);
  await press();
  expect(node()).toMatchObject({ status: 'error', errorMessage: `Cannot trim video: ${reason}` });
});

test('a cut that a restart broke off is over, and says nothing of an order', async () => {
  const loading = { status: 'loading', generationJobId: 'job', generationStartTime: 1 } as const;
  const fields = { ...loading, prompt: '', parentIds: ['sound'], trimEnd: 2 };
  const { node, recovery } = openWindow({ type: 'Audio Trim', ...fields }, [SOUND]);
  await recovery.resume();
  await vi.advanceTimersByTimeAsync(0);
  expect(node()).toMatchObject({ status: 'idle', errorMessage: undefined });
});
