/*
 * Checks which fields survive when a node is copied with or without its results, and that the copy
 * shares neither id, place nor group with the original. One fixture that has a finished picture
 * and a running generation serves both kinds of copy. The last test passes copies on to the
 * document, which completes their callout codes.
 */
import { expect, test } from 'vitest';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { applyChanges, EMPTY_DOCUMENT } from '../document.ts';
import { duplicateNode } from './duplicate.ts';

const picture = makeNode('a', 'Image', {
  x: 5,
  prompt: 'A fox',
  parentIds: ['t'],
  groupId: 'g',
  calloutCode: '3',
  status: 'loading',
  generationStartTime: 1,
  resultUrl: '/library/images/fox.png',
});

test('a fresh copy keeps what was asked for and none of what came of it', () => {
  // The id is new on every call, so it is taken out before the rest is compared as a whole.
  const { id, ...copy } = duplicateNode(picture, { withResults: false });
  expect(id).not.toBe('a');
  // The whole object is compared, so a leftover result, group or start time fails here. The place
  // is the original's plus 20 on both axes: x goes from 5 to 25.
  expect(copy).toEqual({
    type: 'Image',
    x: 25,
    y: 20,
    prompt: 'A fox',
    model: '',
    parentIds: ['t'],
    status: 'idle',
    calloutCode: '3',
  });
});

// The reset removes the chosen time and its source along with the results, so they have to be put
// back, or the same frame couldn't be taken again.
test('a fresh copy of a moment of a clip is one of the same moment', () => {
  const moment = { selectedVideoFrameTime: 2, selectedVideoFrameSourceNodeId: 'v' };
  const still = makeNode('a', 'Image', { parentIds: ['v'], ...moment, resultUrl: '/two.png' });
  const { id, ...copy } = duplicateNode(still, { withResults: false });
  expect(copy).toMatchObject({ parentIds: ['v'], ...moment });
  expect(copy).not.toHaveProperty('resultUrl');
});

// Either mark alone is enough to keep the result, even though none was asked for.
test.each([{ isUploadedAsset: true }, { referenceAssetId: 'anna' }])(
  'a fresh copy of what nobody generated shows it: %j',
  (origin) => {
    const given = makeNode('a', 'Image', { ...origin, resultUrl: '/photo.png' });
    const copy = duplicateNode(given, { withResults: false });
    expect(copy).toMatchObject({ ...origin, resultUrl: '/photo.png' });
  },
);

// The original is loading but already has a picture, so the copy rests at success instead of idle.
test('a copy with results shows them, and waits for nothing', () => {
  const copy = duplicateNode(picture, { withResults: true });
  expect(copy).toMatchObject({ status: 'success', resultUrl: '/library/images/fox.png' });
  expect(copy).not.toHaveProperty('generationStartTime');
});

// Both copies still carry the code 3 when they are made. The letters come only when the document
// adds them, which also keeps the two apart.
test('copies are named after their originals', () => {
  const copies = [1, 2].map(() => duplicateNode(picture, { withResults: false }));
  const { nodes } = applyChanges(EMPTY_DOCUMENT, [{ kind: 'add-copies', nodes: copies }]);
  expect(nodes.map(({ calloutCode }) => calloutCode)).toEqual(['3A', '3B']);
});
