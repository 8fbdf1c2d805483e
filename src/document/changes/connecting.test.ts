/*
 * Checks the patches that connecting and disconnecting give for a target's parentIds and for the
 * fields that go with them, such as its frames. The nodes are plain lists and no store is
 * involved, so a test with several steps in a row applies each patch itself before the next.
 */
import { expect, test } from 'vitest';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { getShownInputs, getVideoSetup } from '../inputs/video-setup.ts';
import { indexNodes } from '../node-index.ts';
import { connectNodes, disconnectNodes } from './connecting.ts';

/**
 * Looks only at the first change, and gives undefined when there is none or when it isn't a patch.
 */
const patched = (changes: ReturnType<typeof connectNodes>) =>
  changes[0]?.kind === 'patch' ? changes[0].patch : undefined;

test('a node takes every source that may feed it, in order, and the others are left out', () => {
  const nodes = [
    makeNode('text', 'Text'),
    makeNode('a'),
    makeNode('b'),
    makeNode('sound', 'Audio'),
    makeNode('target', 'Image', { parentIds: ['b'] }),
  ];
  // The node b was connected already and keeps its place in front. The new ones follow in the
  // order in which they were given, a before text, and the sound is left out.
  expect(patched(connectNodes(['a', 'sound', 'b', 'text'], 'target', nodes))).toEqual({
    parentIds: ['b', 'a', 'text'],
  });
  // When no source fits, the list of changes is empty, rather than holding a patch that changes
  // nothing.
  expect(connectNodes(['sound'], 'target', nodes)).toEqual([]);
});

test('of two clips only the first gives its frame to an image', () => {
  const nodes = [makeNode('v', 'Video'), makeNode('w', 'Video'), makeNode('image')];
  expect(patched(connectNodes(['v', 'w'], 'image', nodes))).toMatchObject({
    parentIds: ['v'],
    selectedVideoFrameSourceNodeId: 'v',
  });
});

test('a picture takes the place of the empty node for the character whose motion is controlled', () => {
  const dance = { videoModel: 'kie-kling-3.0-motion-control', parentIds: ['clip', 'character'] };
  const nodes = [
    makeNode('clip', 'Video', { resultUrl: '/clip.mp4' }),
    makeNode('character', 'Image', { prompt: '' }),
    makeNode('anna', 'Image', { resultUrl: '/anna.png' }),
    makeNode('dance', 'Video', dance),
  ];
  expect(patched(connectNodes(['anna'], 'dance', nodes))).toEqual({ parentIds: ['clip', 'anna'] });
  // With a prompt the character is no longer an empty node, so it keeps its place and anna is
  // added behind it.
  const planned = nodes.map((node) =>
    node.id === 'character' ? { ...node, prompt: 'A robot' } : node,
  );
  expect(patched(connectNodes(['anna'], 'dance', planned))).toEqual({
    parentIds: ['clip', 'character', 'anna'],
  });
});

test.each([
  ['start', 'a', ['new', 'b']],
  ['end', 'b', ['a', 'new']],
])('a new picture that replaces the %s frame of a clip takes its place', (_, old, frames) => {
  const pictures = ['a', 'b', 'new'].map((id) =>
    makeNode(id, 'Image', { resultUrl: `/${id}.png` }),
  );
  let clip = makeNode('clip', 'Video', { parentIds: ['a', 'b'] });
  const change = (by: (nodes: WorkflowNode[]) => ReturnType<typeof connectNodes>) => {
    // Each step has to see the clip as the step before left it. Without a patch, the spread adds
    // nothing and the clip stays the same.
    clip = { ...clip, ...patched(by([...pictures, clip])) } as WorkflowNode;
  };
  change((nodes) => connectNodes(['new'], 'clip', nodes));
  change((nodes) => disconnectNodes({ parentId: old, childId: 'clip' }, nodes));
  // Compares the frames as the clip shows them, since their order there decides which is the start
  // and which the end.
  const listFrames = () =>
    getShownInputs(clip, getVideoSetup(clip, indexNodes([...pictures, clip])));
  expect(listFrames().map(({ id }) => id)).toEqual(frames);
  clip = { ...clip, videoMode: 'frame-to-frame' };
  // Now the first of the two frames goes. The one that was the end frame moves up and is labelled
  // as the start, even while the mode still asks for two frames.
  change((nodes) => disconnectNodes({ parentId: frames[0]!, childId: 'clip' }, nodes));
  expect(listFrames()).toEqual([{ id: frames[1], label: 'Start Frame' }]);
});

test('a trim takes the place of the clip that was too long for an extension', () => {
  const nodes = [
    makeNode('text', 'Text'),
    makeNode('long', 'Video', { resultUrl: '/long.mp4' }),
    makeNode('trim', 'Video Trim', { parentIds: ['long'], resultUrl: '/short.mp4' }),
    makeNode('next', 'Video', { parentIds: ['text', 'long'] }),
  ];
  // The trim has the long clip as its parent and replaces it at the same position, so the text
  // stays in front.
  expect(patched(connectNodes(['trim'], 'next', nodes))).toEqual({ parentIds: ['text', 'trim'] });
});

test('taking one input away keeps the order of the others', () => {
  const frameInputs: WorkflowNode['frameInputs'] = [
    { nodeId: 'y', order: 'start' },
    { nodeId: 'z', order: 'end' },
  ];
  const nodes = [makeNode('c', 'Video', { parentIds: ['x', 'y', 'z'], frameInputs })];
  // The node y goes from both lists. The other frame keeps its role as the end, although no start
  // frame is left.
  expect(patched(disconnectNodes({ parentId: 'y', childId: 'c' }, nodes))).toMatchObject({
    parentIds: ['x', 'z'],
    frameInputs: [{ nodeId: 'z', order: 'end' }],
  });
});
