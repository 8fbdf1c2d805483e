/*
 * Checks that the clips of a video node bring back the prompt and settings they were made with.
 * The helpers spread the patches of `addVideoResults` and `selectClip` over plain nodes, without a
 * store, and `twoClips` builds the common start: clip 0 made with `first`, clip 1 made with
 * `second` and shown.
 */
import { expect, test } from 'vitest';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { addVideoResults, selectClip, videoSettingsOf } from './video-results.ts';

const change = (node: WorkflowNode, patch: Partial<WorkflowNode>) => ({ ...node, ...patch });

const generate = (node: WorkflowNode, url: string) =>
  change(node, addVideoResults(node, [url], videoSettingsOf(node)));

const first = { prompt: 'Waves', videoModel: 'veo-3.1', videoDuration: 8 };
const second = { prompt: 'A whale jumps', videoModel: 'kling-3', videoDuration: 5 };

const twoClips = () => {
  const fresh = makeNode('clip', 'Video', {
    ...first,
    parentIds: ['b'],
    frameInputs: [
      { nodeId: 'a', order: 'start' },
      { nodeId: 'b', order: 'end' },
    ],
  });
  // The settings change between the runs, so a mix-up of the two clips shows in the results.
  const node = change(generate(fresh, '/1.mp4'), { ...second, frameInputs: undefined });
  return generate(node, '/2.mp4');
};

test('an earlier clip brings back the words and settings that it was made with', () => {
  const earlier = change(twoClips(), selectClip(twoClips(), 0));
  expect(earlier).toMatchObject({
    ...first,
    resultUrl: '/1.mp4',
    // The other frame is no longer connected.
    frameInputs: [{ nodeId: 'b', order: 'end' }],
  });
  expect(change(earlier, selectClip(earlier, 1))).toMatchObject({
    ...second,
    resultUrl: '/2.mp4',
    frameInputs: undefined,
  });
});

test('words that no clip was made with stay while one leafs', () => {
  const node = change(twoClips(), { prompt: 'A ship comes' });
  // The prompt matches neither stored one and is kept, while the model still comes from clip 0.
  expect(selectClip(node, 0)).toMatchObject({ prompt: 'A ship comes', videoModel: 'veo-3.1' });
});

test('of clips from an earlier version the latest alone knows what it was made with', () => {
  // Without `carouselSettings`, `lastVideoGenerationSettings` counts for the last clip alone. Clip
  // 0 gets an empty set, so choosing it changes no words or settings.
  const stored = change(twoClips(), { carouselSettings: undefined });
  expect(selectClip(stored, 0)).toEqual({
    resultUrl: '/1.mp4',
    carouselIndex: 0,
    lastFrame: undefined,
  });
  const edited = change(stored, { videoDuration: 3 });
  expect(selectClip(edited, 1)).toMatchObject({ ...second, resultUrl: '/2.mp4' });
  // The new run writes that fallback out per clip. Clip 2 has the prompt of `second` too, because
  // only the duration was edited.
  expect(generate(edited, '/3.mp4').carouselSettings?.map((made) => made.prompt)).toEqual([
    undefined,
    second.prompt,
    second.prompt,
  ]);
});
