/*
 * Tests whole runs of a node, from the press of the button to the result on the canvas. openWindow
 * puts the node, with id 'a', and its neighbours on a canvas; press starts a run, requests
 * collects what goes out, and answer settles the request at the given position in that list.
 * Between these steps the tests combine, split, edit or undo, so the order of the calls is often
 * the very thing that is tested. Addresses of results are mostly compared through keys.
 */
import { expect, test } from 'vitest';
import { Failure } from '../../shared/failure.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { makeNode } from '../../tests/kit/make-node.ts';
import { connectNodes } from '../document/changes/connecting.ts';
import { combineNodes, splitNode } from '../document/changes/stack-changes.ts';
import { indexNodes } from '../document/node-index.ts';
import { getNodeDisplayUrl } from '../document/results/shown-picture.ts';
import { showVideoResult } from '../document/results/video-results.ts';
import { switchImageStackIndex } from '../document/stacks/image-stacks.ts';
import { buildImageRequest } from './image-request.ts';
import {
  APART,
  FOUR,
  keys,
  MEASURES,
  openWindow,
  PICTURES,
  SOUND,
  stopTime,
  TOGETHER,
  VIDEO,
} from './testing.ts';
import { getVideoInputs } from './video-inputs.ts';

stopTime();

// The shown picture, /wash.png at index 1, must be the first image of the request, before the one
// of the parent.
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
  // The new picture takes over index 1 and the neighbours keep their places, whereas an ordinary
  // image run adds its pictures at the end.
  expect(keys(node()?.resultUrls)).toEqual(['/ink.png', '/oil.png', '/line.png']);
  expect(keys([node()?.resultUrl])).toEqual(['/oil.png']);
  expect(node()).toMatchObject({ status: 'success', carouselIndex: 1 });
  expect(node()).not.toHaveProperty('generationInputs');
});

// The prompt of 'same' differs from that of the node only by a space at its end, so "a fox" is
// sent once. The words of the character follow those of the text nodes, although 'c' is the first
// parent.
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
  // The joined words exist only in the request; the node keeps its own prompt.
  expect(node()?.prompt).toBe('a fox');
});

// Without the key the run must stop with an error and leave model, resolution and ratio as they
// were chosen, instead of moving to the model that is active.
test('an order changes neither the model nor who pays, and the model is there again with its key', async () => {
  const active: string[] = ['morlavex-nano-banana-2-lite'];
  const fields = { imageModel: 'gemini-pro', resolution: '4K', aspectRatio: '16:9' };
  const { press, requests, node } = openWindow(fields, [], active);
  await press();
  expect(requests).toEqual([]);
  expect(node()).toMatchObject({
    ...fields,
    status: 'error',
    errorMessage: 'Nano Banana Pro needs your own Google key.',
    generationErrorDetails: { remedy: 'api-providers' },
  });
  // The window holds this same array, so the push adds the key without a new window, and the next
  // press sends the unchanged fields.
  active.push('gemini-pro');
  await press();
  expect(requests).toMatchObject([fields]);
});

test.each([
  {
    what: 'a chosen setting is never exchanged',
    fields: { imageModel: APART, aspectRatio: '17:9' },
    refusal: 'Image Lite doesn’t take the aspect ratio 17:9 here. Use 16:9.',
  },
  {
    what: 'what nobody has chosen is filled in',
    fields: { imageModel: APART, aspectRatio: 'Auto', resolution: 'Auto' },
    sent: { aspectRatio: '1:1', resolution: '1K' },
  },
])('$what', async ({ fields, refusal, sent }) => {
  const { press, requests, node } = openWindow(fields);
  await press();
  // Each row has either a refusal or a sent request. Where refusal is missing, the node must have
  // no error message; where sent is missing, nothing may have gone out.
  expect(node()?.errorMessage).toBe(refusal);
  expect(requests).toMatchObject(sent ? [sent] : []);
});

test('of four variations with two failures, two pictures are kept', async () => {
  const { press, answer, requests, node } = openWindow({ imageModel: APART, variationCount: 4 });
  await press();
  // The pattern removes everything up to the first colon, so only the part that names the
  // variation is compared. The four requests have a job each but share one run.
  expect(requests.map(({ jobId }) => String(jobId).replace(/^.*?:/, ''))).toEqual([
    'variation:1',
    'variation:2',
    'variation:3',
    'variation:4',
  ]);
  expect(new Set(requests.map(({ runId }) => runId)).size).toBe(1);
  // The answers come out of order on purpose: second, third, first, fourth. Until the last one is
  // in, each variation keeps its own status at its own place.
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
  // Once all are settled, the variations give way to plain results. These stand in the order of
  // the variations, so /1.png is before /3.png although it came later.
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
  // A pending answer doesn't settle its variation, so the node goes on loading while the finished
  // picture already joins the old one.
  await answer(0, { status: 'pending' });
  await answer(1, { resultUrl: '/2.png' });
  expect(node()?.status).toBe('loading');
  expect(keys(node()?.resultUrls)).toEqual(['/old.png', '/2.png']);
});

test('what was connected to a picture of a combination stays with it when others are made', async () => {
  const other = makeNode('b', 'Image', { resultUrl: '/b.png', calloutCode: '2' });
  const child = makeNode('child', 'Image', { calloutCode: '3' });
  const own = { status: 'success', resultUrl: '/a.png', calloutCode: '1' } as const;
  const { press, answer, canvas } = openWindow(own, [other, child]);
  canvas.edit(combineNodes(['a', 'b'], canvas.getState().nodes)?.changes ?? []);
  await press();
  // The child is connected while the run is still open, so the picture that arrives next has to
  // take the connection into account.
  canvas.edit(connectNodes(['a'], 'child', canvas.getState().nodes));
  await answer(0, { resultUrl: '/new.png' });
  // switchImageStackIndex gives back the whole list of nodes, which is why this edit replaces all
  // of them instead of patching one.
  const leafTo = (index: number) =>
    canvas.edit({
      kind: 'replace',
      nodes: switchImageStackIndex(canvas.getState().nodes, 'a', index),
    });
  const parents = [0, 1, 2].map((index) => {
    leafTo(index);
    return canvas.getNode('child')?.parentIds;
  });
  // Index 0 is the picture of 'a', 1 that of 'b' and 2 the new one. The child hangs on the first
  // and the last, but not on the picture of 'b'.
  expect(parents).toEqual([['a'], [], ['a']]);
});

/**
 * The part of an answer that lets a later request go on from it. For pictures, buildImageRequest
 * accepts it only with 'google' as provider and with the model id of the new request.
 */
const madeBy = (modelId: string, interactionId: string) => ({
  providerGeneration: { providerId: 'google', modelId, interactionId },
});

test('a service goes on from the clip that is shown, not from the latest one', async () => {
  const { press, answer, canvas, node } = openWindow({ type: 'Video', ...VIDEO });
  for (const [index, name] of ['first', 'second'].entries()) {
    await press();
    await answer(index, { resultUrl: `/${name}.mp4`, ...madeBy('gemini-omni', name) });
  }
  // The edit node is never put on the canvas; it is added to a fresh index on each call, so the
  // inputs follow whatever clip is shown at that moment.
  const sentForEdit = () => {
    const edit = makeNode('edit', 'Video', { parentIds: ['a'], videoMode: 'video-edit' });
    const sent = getVideoInputs(edit, indexNodes([...canvas.getState().nodes, edit]));
    return [...keys([sent.motionReferenceUrl]), sent.motionReferenceProviderGeneration];
  };
  const of = (name: string) => [`/${name}.mp4`, expect.objectContaining({ interactionId: name })];
  expect(sentForEdit()).toEqual(of('second'));
  // Showing index 0 again must switch the address and the interaction together; a mix of both
  // would continue the wrong clip.
  const patch = showVideoResult(node()?.resultUrls ?? [], 0);
  canvas.edit({ kind: 'patch', id: 'a', patch });
  expect(sentForEdit()).toEqual(of('first'));
});

test('of several pictures, a service goes on from the one that is shown', async () => {
  const model = 'gemini-pro';
  const { press, answer, canvas } = openWindow({ imageModel: model, variationCount: 2 });
  await press();
  // The second picture is answered first, so interactions stored in the order of arrival would end
  // up with the wrong picture.
  for (const index of [1, 0]) {
    await answer(index, { resultUrl: `/${index}.png`, ...madeBy(model, `picture ${index}`) });
  }
  // The child uses the same model as its parent, since an interaction is only continued by the
  // model that made it.
  const child = makeNode('child', 'Image', { parentIds: ['a'], imageModel: model });
  for (const carouselIndex of [0, 1]) {
    canvas.edit({ kind: 'patch', id: 'a', patch: { carouselIndex } });
    const nodes = indexNodes([...canvas.getState().nodes, child]);
    expect(buildImageRequest(child, nodes, { prompt: '', images: [] })).toMatchObject({
      previousInteractionId: `picture ${carouselIndex}`,
    });
  }
});

// Runs once for each of the two models: TOGETHER with one variation and one answer, APART with two
// variations that are answered one by one.
test.each([TOGETHER, APART])(
  'undoing a split keeps all pictures and the new one: %s',
  async (imageModel) => {
    const variationCount = imageModel === APART ? 2 : 1;
    const { press, answer, canvas, node } = openWindow({ ...FOUR, imageModel, variationCount });
    const { changes = [] } = splitNode('a', canvas.getDocument()) ?? {};
    // The count is patched in the same edit as the split, so that the single undo below takes back
    // both.
    canvas.edit([...changes, { kind: 'patch', id: 'a', patch: { variationCount } }]);
    expect(canvas.getState().nodes).toHaveLength(4);
    await press();
    await answer(0, { resultUrl: '/new.png' });
    if (variationCount === 2) await answer(1, { resultUrl: '/new2.png' });
    // The undo comes after the answers. It must bring back the pictures that the split had spread
    // over four nodes without losing those made since.
    canvas.undo();
    const added = variationCount === 2 ? ['/new.png', '/new2.png'] : ['/new.png'];
    expect(keys(node()?.resultUrls)).toEqual([...PICTURES, ...added]);
  },
);

test.each([{ type: 'Image', imageModel: TOGETHER } as const, { type: 'Video', ...VIDEO } as const])(
  'undoing a correction brings back the words and their own result, with the new one behind it: $type',
  async (fields) => {
    const { press, answer, canvas, node } = openWindow(fields);
    // Each correction is an edit of the prompt alone; the result that follows it is not a step of
    // its own, so one undo has to reach the earlier words.
    const write = (prompt: string) =>
      canvas.edit({ kind: 'patch', id: 'a', patch: { prompt } }, 'prompt:a');
    write('A red hat');
    await press();
    await answer(0, { resultUrl: '/red.media' });
    write('A blue hat');
    await press();
    await answer(1, { resultUrl: '/blue.media' });
    // Reads the words together with the picture or clip at carouselIndex, as undo and redo must
    // move the two as a pair.
    const shown = () => {
      const { prompt, resultUrls = [], carouselIndex = 0 } = node() ?? {};
      return [prompt, ...keys([resultUrls[carouselIndex] ?? ''])];
    };
    expect(shown()).toEqual(['A blue hat', '/blue.media']);
    canvas.undo();
    expect(shown()).toEqual(['A red hat', '/red.media']);
    // Undo only changes which result is shown: the blue one stays in the list behind the red one,
    // and so redo can show it again.
    expect(keys(node()?.resultUrls)).toEqual(['/red.media', '/blue.media']);
    canvas.redo();
    expect(shown()).toEqual(['A blue hat', '/blue.media']);
  },
);

// Before the undo the combined node lists /a.png, /b.png and /new.png. Afterwards /b.png must be
// gone from it, while the new picture stays, as the run belonged to 'a'.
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

test('an image of a moment of a video is taken from it, without a prompt and without paying', async () => {
  const video = makeNode('v', 'Video', { resultUrl: '/clip.mp4' });
  // The stored frame is from an earlier clip, so the run has to take a new one at 2.5 seconds of
  // the present clip instead of using this address again.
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
  // The same new frame becomes both the result and the selected frame; if the second kept its old
  // address, it would still stand for the node in getNodeImageSource.
  expect(keys(shown)).toEqual(['/clip.mp4-2.5.png', '/clip.mp4-2.5.png']);
  expect(node()?.generationInputs).toMatchObject([{ parentNodeId: 'v', sourceTimeSeconds: 2.5 }]);
});

test('a clip starts and ends with its two pictures, and comes after the earlier one', async () => {
  const pictures = ['p', 'q'].map((id) => makeNode(id, 'Image', { resultUrl: `/${id}.png` }));
  // The end picture is listed first on purpose: the order field decides, not the position, so 'q'
  // is sent as the start and 'p' as the end.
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
  // The comparison is with toEqual, so a further field with a value in the request fails the test
  // as well.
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
  // The inputs are noted with the start frame first, and the ratio 9:16 is kept with a slash, as
  // measured ratios are.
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
  // The old last frame belongs to /old.mp4. It has to go, because createLastFrames passes over
  // clips that already have one.
  expect(node()?.lastFrame).toBeUndefined();
  expect(onResults).toHaveBeenCalledTimes(1);
});

// Two connected pictures ask for a start and an end frame. The model takes no such pair, so the
// run ends with an error before any request.
test('nothing is paid for a clip that would leave out what is connected', async () => {
  const pictures = ['p', 'q'].map((id) => makeNode(id, 'Image', { resultUrl: `/${id}.png` }));
  const fields = { ...VIDEO, videoModel: 'morlavex-veo-3.1-lite', parentIds: ['p', 'q'] };
  const { press, requests, node } = openWindow({ type: 'Video', ...fields }, pictures, []);
  await press();
  expect(requests).toEqual([]);
  expect(node()?.errorMessage).toBe('Video Lite doesn’t take a start and an end frame.');
});

// The clip measures 1080/1920, which is 9:16, and this shape wins over the 16:9 set on the node.
// The last frame goes out as a start picture in standard mode.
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

const CLIP = makeNode('clip', 'Video', {
  status: 'success',
  resultUrl: 'app://library/videos/a.mp4',
});

test.each([
  ['Video Trim', '/library/videos/a.mp4'],
  ['Audio Trim', '/library/audios/a.wav'],
] as const)('a %s hands on the range that it names, also after undo', async (type, source) => {
  // Both sources are connected in either case, so the type of the trim has to pick the right one:
  // the clip for video, the sound for audio.
  const fields = { type, prompt: '', parentIds: ['clip', 'sound'], trimStart: 1, trimEnd: 3 };
  const { canvas, node, press } = openWindow(fields, [CLIP, SOUND]);
  // Drops a number after "?t=" at the end of the address, so that only the source and the range
  // are compared.
  const cut = () => getNodeDisplayUrl(node()!)?.replace(/\?t=\d+$/, '');
  expect(cut()).toBeUndefined();
  await press();
  expect(cut()).toBe(`${source}-1-3`);
  canvas.edit({ kind: 'patch', id: 'a', patch: { trimStart: 2 } });
  await press();
  expect(cut()).toBe(`${source}-2-3`);
  // One undo takes trimStart from 2 back to 1, and the cut that is shown has to be the one for 1
  // to 3 again.
  canvas.undo();
  expect([node()?.trimStart, cut()]).toEqual([1, `${source}-1-3`]);
});

// A range from 2 to 2 is empty and refused, as is a trim with no range at all. In the last row
// only a sound is connected, so there is no video to cut.
test.each([
  [{ parentIds: ['clip'], trimStart: 2, trimEnd: 2 }, 'trimStart must be less than trimEnd.'],
  [{ parentIds: ['clip'] }, 'trimStart must be less than trimEnd.'],
  [{ parentIds: ['sound'], trimEnd: 2 }, 'source video has no result.'],
])('a trim with %j says why it can’t be cut', async (fields, reason) => {
  const { node, press } = openWindow({ type: 'Video Trim', prompt: '', ...fields }, [CLIP, SOUND]);
  await press();
  expect(node()).toMatchObject({ status: 'error', errorMessage: `Cannot trim video: ${reason}` });
});

test('an order that depends on its clip tells how long and how large that is', async () => {
  const shown = { status: 'success', resultUrl: '/clip.mp4' } as const;
  const inputs = [makeNode('clip', 'Video', shown), makeNode('hero', 'Image', shown)];
  const dance = { videoModel: 'kie-kling-3.0-motion-control', parentIds: ['clip', 'hero'] };
  // Editing a clip and motion control send its measures. A plain reference must not, and the
  // motion control row differs from it only by its model and the added picture.
  for (const [fields, sentMode, motionReferenceMeasures] of [
    [{ videoMode: 'video-edit' }, 'video-edit', MEASURES],
    [{ videoMode: 'reference', ...dance }, 'motion-control', MEASURES],
    [{ videoMode: 'reference' }, 'reference', undefined],
  ] as const) {
    // The fields of the row are spread last so that the model and the parents in dance replace the
    // defaults before them.
    const clip: Partial<WorkflowNode> = { ...VIDEO, type: 'Video', parentIds: ['clip'], ...fields };
    const { press, requests } = openWindow(clip, inputs);
    await press();
    expect(requests).toMatchObject([{ videoMode: sentMode }]);
    expect(requests[0]?.motionReferenceMeasures).toEqual(motionReferenceMeasures);
  }
});
