/*
 * Checks that what a panel shows agrees with what is stored and ordered. The tests open a document
 * on a fresh canvas, then compare the repaired settings, the planned inputs or the locked size
 * with what the node would really use.
 */
import { expect, test } from 'vitest';
import { getVideoOptions } from '../../shared/models/video-choices.ts';
import type { NodePatch } from '../../shared/workflow-node.ts';
import { makeNode } from '../../tests/kit/make-node.ts';
import { describeReplacements } from '../models/describe-replacements.ts';
import { withRepairedSettings } from './changes/find-repair.ts';
import { getNodeOrder } from './changes/node-order.ts';
import { EMPTY_DOCUMENT } from './document.ts';
import { getNodeFeed } from './inputs/node-feed.ts';
import { mendNodeAtRest } from './mend-nodes.ts';
import { createCanvas } from './store.ts';

const LITE = 'morlavex-nano-banana-2-lite';
/**
 * Every other model counts as unavailable, so "gemini-pro" has to be replaced wherever a repair is
 * allowed.
 */
const active = new Set([LITE]);

function openCanvas(...nodes: Parameters<typeof makeNode>[]) {
  const canvas = createCanvas();
  canvas.open({ ...EMPTY_DOCUMENT, nodes: nodes.map((given) => makeNode(...given)) });
  return canvas;
}

test('only a node at rest gets another model, and its panel says why and who pays', () => {
  const statuses = ['idle', 'queued', 'loading'] as const;
  const canvas = openCanvas(
    ...statuses.map(
      (status): Parameters<typeof makeNode> => [
        status,
        'Image',
        { status, imageModel: 'gemini-pro', aspectRatio: '1:1' },
      ],
    ),
  );
  const index = canvas.getNodeIndex();
  const shown = [...index.values()].map(
    (node) => withRepairedSettings(node, index, active).imageModel,
  );
  expect(shown).toEqual([LITE, 'gemini-pro', 'gemini-pro']);
  // The statuses double as ids. Queued and loading nodes must keep their model, because their
  // order has already gone out with it.
  for (const id of statuses) mendNodeAtRest(canvas, id, active);
  expect(canvas.getState().nodes.map(({ imageModel }) => imageModel)).toEqual(shown);
  const node = canvas.getNode('idle')!;
  // The stored model is the replacement by now, so the first name in this sentence has to come
  // from the node's choice.
  expect(describeReplacements(getNodeOrder(node, index)!, node.choice, active)).toBe(
    'Nano Banana Pro needs your own Google key. Image Lite takes its place. Your Morlavex account pays for it.',
  );
});

// Pictures with a prompt but no result count as awaited inputs. Without them, the clip would be
// planned as if nothing were connected. The two empty objects in the expectation check only that
// there are two inputs.
test.each<[string, NodePatch, string]>([
  ['empty', {}, 'frame-to-frame'],
  ['made', { status: 'success', resultUrl: '/a.png' }, 'frame-to-frame'],
])('a clip is planned for its pictures, also while they are %s', (_, fields, mode) => {
  const canvas = openCanvas(
    ['a', 'Image', { prompt: 'A bud', ...fields }],
    ['b', 'Image', { prompt: 'A flower', ...fields }],
    ['clip', 'Video', { parentIds: ['a', 'b'] }],
  );
  const index = canvas.getNodeIndex();
  expect(getNodeFeed(index.get('clip')!, index)).toMatchObject({ mode, inputs: [{}, {}] });
});

test('the panel of an edit shows the size in which it is ordered', () => {
  // The film measures 480 lines, the smaller of 854 and 480, yet the edit is locked to 720p. The
  // panel must show that and not the size of the film.
  const film = { status: 'success', resultUrl: '/a.mp4', resultAspectRatio: '854/480' } as const;
  const canvas = openCanvas(
    ['film', 'Video', film],
    ['edit', 'Video', { parentIds: ['film'], videoMode: 'video-edit' }],
  );
  const feed = getNodeFeed(canvas.getNode('edit')!, canvas.getNodeIndex());
  expect(getVideoOptions({ modelId: 'gemini-omni' }, feed).lockedResolution?.value).toBe('720p');
});
