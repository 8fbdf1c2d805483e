/*
 * Runs a real canvas through combining two pictures into a stack, leafing through it and
 * connecting again, and checks after each step which nodes have lost their input.
 */
import { expect, test } from 'vitest';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { combineNodes } from '../changes/stack-changes.ts';
import { switchImageStackIndex } from '../stacks/image-stacks.ts';
import { createCanvas } from '../store.ts';
import { findLostInputs } from './lost-inputs.ts';

test('what was made from a picture that is not shown now has lost its input, until it is connected again', () => {
  const picture = (id: string, calloutCode: string) =>
    makeNode(id, 'Image', { calloutCode, status: 'success', resultUrl: `/library/${id}.png` });
  const canvas = createCanvas();
  const leafTo = (index: number) => {
    const nodes = switchImageStackIndex(canvas.getState().nodes, 'blue', index);
    canvas.edit({ kind: 'replace', nodes });
  };
  // Reads the state anew on each call, so it sees the latest edit.
  const lost = () => [...findLostInputs(canvas.getState().nodes)];
  const nodes = [
    picture('blue', '1'),
    picture('red', '2'),
    makeNode('clip', 'Video', { calloutCode: '3', parentIds: ['blue'] }),
    makeNode('both', 'Video', { calloutCode: '4', parentIds: ['blue', 'red'] }),
  ];
  canvas.edit({ kind: 'add', nodes });
  canvas.edit(combineNodes(['blue', 'red'], nodes)?.changes ?? []);
  expect(lost()).toEqual([]);

  leafTo(1);
  // The entry names the stack and the position of the picture that clip was made from. The node
  // both isn't listed, as it has both pictures as parents.
  expect(lost()).toEqual([['clip', { stackId: 'blue', index: 0 }]]);
  // Connecting to the stack while its second picture is shown clears the entry, and leafing back
  // doesn't bring it up again.
  canvas.edit({ kind: 'patch', id: 'clip', patch: { parentIds: ['blue'] } });
  expect(lost()).toEqual([]);
  leafTo(0);
  expect(lost()).toEqual([]);
});
