/*
 * Checks which connections a person and an agent may make, on one small graph that both tables of
 * cases share. Separate tests cover pictures for a minimax video, the frame that a blank image
 * takes from a video, and the search for loops in a graph that already has one.
 */
import { expect, test } from 'vitest';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { indexNodes } from '../node-index.ts';
import {
  canConnectNodes,
  getVideoFrameSelectionDefaults,
  hasVideoFrameSourceConflict,
  isConnectionAllowed,
  wouldCreateCycle,
} from './connections.ts';
import { getVideoSetup, getVideoSwitches } from './video-setup.ts';

/**
 * The parents matter to the cases: full already has three clips, fed has only a text, and after is
 * fed by fed.
 */
const nodes = indexNodes([
  makeNode('text', 'Text'),
  makeNode('image'),
  makeNode('finished', 'Image', { status: 'success', resultUrl: '/library/images/a.png' }),
  makeNode('video', 'Video', { videoModel: 'morlavex-veo-3.1-fast' }),
  makeNode('listener', 'Video', { videoModel: 'fal-minimax-h3-max' }),
  makeNode('full', 'Video', { parentIds: ['clip1', 'clip2', 'clip3'] }),
  makeNode('clip1', 'Video'),
  makeNode('clip2', 'Video'),
  makeNode('clip3', 'Video Trim'),
  makeNode('audio', 'Audio'),
  makeNode('audio-trim', 'Audio Trim'),
  makeNode('style', 'Style'),
  makeNode('fed', 'Image', { parentIds: ['text'] }),
  makeNode('after', 'Image', { parentIds: ['fed'] }),
]);

// A clip can feed an image that has only a text, but not one with a result. Full refuses a new
// clip but takes clip1, which is already its parent. Connecting after to fed would close a loop.
test.each([
  ['text', 'image', true],
  ['text', 'text', false],
  ['text', 'audio', false],
  ['image', 'video', true],
  ['image', 'text', false],
  ['style', 'image', true],
  ['video', 'image', true],
  ['video', 'fed', true],
  ['video', 'finished', false],
  ['video', 'full', false],
  ['clip1', 'full', true],
  ['audio', 'audio-trim', true],
  ['video', 'clip3', true],
  ['image', 'clip3', false],
  ['style', 'clip3', false],
  ['audio', 'video', false],
  ['audio', 'listener', true],
  ['after', 'fed', false],
  ['gone', 'image', false],
])('a person connects %s to %s: %s', (source, target, allowed) => {
  expect(canConnectNodes(source, target, nodes)).toBe(allowed);
});

// The agent's rule goes by the table of types and doesn't look at the model, so audio may feed
// this video, which refuses it from a person.
test.each([
  ['text', 'image', true],
  ['image', 'image', false],
  ['video', 'clip3', true],
  ['audio', 'video', true],
  ['text', 'audio-trim', false],
  ['video', 'full', false],
])('an agent connects %s to %s: %s', (sourceId, targetId, allowed) => {
  const find = (id: string) => nodes.get(id) as WorkflowNode;
  expect(isConnectionAllowed(find(sourceId), find(targetId), nodes)).toBe(allowed);
});

// The limits are counted from parentIds, so a choice stored in frameInputs must not block the
// third picture.
test('a minimax video takes another picture, whatever its first ones were chosen for', () => {
  const names = ['a', 'b', 'c'];
  const pictures = names.map((id) => makeNode(id, 'Image', { resultUrl: `/${id}.png` }));
  const chooseThenConnect = (parentIds: string[], label: string) => {
    const video = makeNode('v', 'Video', { videoModel: 'fal-minimax-h3-max', parentIds });
    const switches = getVideoSwitches(video, getVideoSetup(video, indexNodes(pictures)));
    const chosen = { ...video, ...switches.find((one) => one.label === label)?.patch };
    // If no switch had this label, the spread would add nothing, and the test would go on without
    // a choice having been made.
    expect(chosen.frameInputs).toBeDefined();
    return canConnectNodes('c', 'v', indexNodes([...pictures, chosen]));
  };
  expect(chooseThenConnect(['a'], 'Switch to Reference')).toBe(true);
  expect(chooseThenConnect(['a', 'b'], 'Switch Places')).toBe(true);
});

test('a blank image starts from the first frame of its video, and takes no second video', () => {
  const [video, image] = [makeNode('v', 'Video'), makeNode('i')];
  const frame = getVideoFrameSelectionDefaults(video, image, indexNodes([video, image]));
  expect(frame).toEqual({ selectedVideoFrameTime: 0, selectedVideoFrameSourceNodeId: 'v' });
  // The defaults hold only the frame, so the parent is added here, as a finished connection would
  // have it. The conflict needs both the frame and a video among the parents.
  const fed = { ...image, ...(frame as object), parentIds: ['v'] };
  const other = makeNode('w', 'Video');
  expect(hasVideoFrameSourceConflict(other, fed, indexNodes([video, fed, other]))).toBe(true);
});

test('a loop that is already there ends the search for loops', () => {
  const loop = indexNodes([
    makeNode('a', 'Image', { parentIds: ['b'] }),
    makeNode('b', 'Image', { parentIds: ['a'] }),
    makeNode('c'),
  ]);
  // From a the search reaches b and then a again, which the Set already holds, so it ends. It
  // never meets c, but it does meet b.
  expect(wouldCreateCycle('c', 'a', loop)).toBe(false);
  expect(wouldCreateCycle('b', 'a', loop)).toBe(true);
});
