/*
 * Checks duplicate against the real canvas store: links among the copied nodes lead to the copies,
 * links to nodes that weren't copied stay as they were, and copies lie 20 further right and down
 * unless that place is taken.
 */
import { expect, test, vi } from 'vitest';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { EMPTY_DOCUMENT } from '../../document/document.ts';
import { canvas } from '../../document/store.ts';
import { duplicate } from './duplicate.ts';

// Everything counts as in sight, so the tests need no view to scroll.
vi.mock('../view/focus.ts', () => ({ isInSight: () => true, revealNodes: vi.fn() }));

test('what was made from one another stays so in the copies, which lie a little further', () => {
  const words = makeNode('words', 'Text');
  const picture = makeNode('picture', 'Image', { parentIds: ['words'] });
  const clip = makeNode('clip', 'Video', {
    parentIds: ['picture'],
    frameInputs: [{ nodeId: 'picture', order: 'start' }],
  });
  canvas.open({ ...EMPTY_DOCUMENT, nodes: [words, picture, clip] });
  duplicate.run({ nodeIds: ['picture', 'clip'] } as never);
  const { nodes } = canvas.getState();
  // The three originals come first, so the copies start at index 3.
  const copies = nodes.slice(3);
  expect(copies).toMatchObject([
    { x: picture.x + 20, y: picture.y + 20 },
    { x: clip.x + 20, y: clip.y + 20 },
  ]);
  const [newPicture, newClip] = copies;
  // The text wasn't duplicated, so the copy shares it with the original picture.
  expect(newPicture?.parentIds).toEqual(['words']);
  expect(newClip).toMatchObject({
    parentIds: [newPicture?.id],
    frameInputs: [{ nodeId: newPicture?.id, order: 'start' }],
  });
});

test('a copy lies exactly 20 further, except upon another card', () => {
  const original = makeNode('original', 'Image', { x: 12.02, y: 0 });
  // This card overlaps the first copy at 32, 20 but doesn't push it away, because it lies at
  // another place.
  const near = makeNode('near', 'Image', { x: 40, y: 30 });
  canvas.open({ ...EMPTY_DOCUMENT, nodes: [original, near] });
  duplicate.run({ nodeIds: ['original'] } as never);
  // The original is copied again, not its copy. Its first choice, 32, 20, is now taken, so this
  // one goes on to 52, 40.
  duplicate.run({ nodeIds: ['original'] } as never);
  const copies = canvas.getState().nodes.slice(2);
  expect(copies.map(({ x, y }) => [Math.round(x), y])).toEqual([
    [32, 20],
    [52, 40],
  ]);
});
