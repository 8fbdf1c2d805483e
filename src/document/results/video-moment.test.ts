/*
 * Checks, through a canvas store, that a freeze frame which loses its clip turns into an ordinary
 * image and keeps its picture. The shared nodes are a clip and a still that refers to it twice, as
 * its parent and as the source of its frame, and `released` holds what the still has to become.
 */
import { expect, test } from 'vitest';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { disconnectNodes } from '../changes/connecting.ts';
import { remapPastedNodes } from '../files/pasted-nodes.ts';
import { createCanvas } from '../store.ts';

const clip = makeNode('clip', 'Video', { status: 'success', resultUrl: '/clip.mp4' });
const moment = {
  selectedVideoFrameUrl: '/two.png',
  selectedVideoFrameTime: 2,
  selectedVideoFrameSourceNodeId: 'clip',
};
const still = (fields: Partial<WorkflowNode> = {}) =>
  makeNode('still', 'Image', { parentIds: ['clip'], ...moment, ...fields });

/** In a saved project, a field with the value undefined is missing. */
const stored = (node: WorkflowNode | undefined) => JSON.parse(JSON.stringify(node));
const released: Partial<WorkflowNode> = {
  parentIds: [],
  status: 'success',
  resultUrl: '/two.png',
};

test.each(['deleted', 'disconnected'])(
  'a still keeps its picture as a result when its clip is %s, until undo brings that back',
  (what) => {
    const canvas = createCanvas();
    canvas.edit({ kind: 'add', nodes: [clip, still()] });
    const before = canvas.getNode('still');
    const { nodes } = canvas.getState();
    canvas.edit(
      what === 'deleted'
        ? { kind: 'remove', ids: ['clip'] }
        : disconnectNodes({ parentId: 'clip', childId: 'still' }, nodes),
    );
    // The still had no `resultUrl` of its own, so the expected one is the address of its frame.
    // Its callout code stays 2 even when the clip is deleted.
    expect(stored(canvas.getNode('still'))).toEqual({
      ...makeNode('still', 'Image', released),
      calloutCode: '2',
    });
    canvas.undo();
    expect(canvas.getNode('still')).toEqual(before);
  },
);

test('a still that is pasted without its clip is a picture like any other', () => {
  const canvas = createCanvas();
  canvas.edit({ kind: 'add', nodes: remapPastedNodes([still()]) });
  expect(canvas.getState().nodes).toMatchObject([released]);
  // `toMatchObject` ignores additional fields, so the removal of the frame time needs its own
  // check.
  expect(canvas.getState().nodes[0]?.selectedVideoFrameTime).toBeUndefined();
});
