import { expect, test, vi } from 'vitest';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { EMPTY_DOCUMENT } from '../../document/document.ts';
import { mendNode } from '../../document/mend-nodes.ts';
import { getNodeBoxes } from '../../document/places/node-size.ts';
import { boxesMeet } from '../../document/places/points.ts';
import { canvas } from '../../document/store.ts';
import { getActiveModelIds } from '../../models/active-models.ts';
import { addNode } from './add-node.ts';

vi.mock('../view/focus.ts', () => ({ isInSight: () => true, revealNewNodes: vi.fn() }));

const photos = [0, 390, 780].map((x) =>
  makeNode(`photo ${x}`, 'Image', {
    x,
    status: 'success',
    resultUrl: '/photo.jpg',
    resultAspectRatio: '3/4',
    isUploadedAsset: true,
  }),
);

test('a card for an upright photo among others has room for its upright result', () => {
  canvas.open({ ...EMPTY_DOCUMENT, nodes: photos });
  addNode('Image').run({ nodeIds: ['photo 0'], side: 'right' } as never);
  const added = canvas.getState().nodes.at(-1)!;
  expect(added).toMatchObject({ parentIds: ['photo 0'], aspectRatio: '3:4' });

  const patch = { status: 'success', resultUrl: '/a', resultAspectRatio: '7/10' } as const;
  canvas.changeWithoutUndo({ kind: 'patch', id: added.id, patch });
  const [result, ...others] = getNodeBoxes(canvas.getState().nodes).toReversed();
  expect(result!.right - result!.left).toBe(365);
  expect(others.filter((box) => boxesMeet(box, result!))).toEqual([]);
});

test('a clip between two photos begins with a model that takes both, as if it were the usual one', () => {
  canvas.open({ ...EMPTY_DOCUMENT, nodes: photos });
  addNode('Video').run({ nodeIds: ['photo 0', 'photo 390'], side: 'right' } as never);
  const { id, videoModel } = canvas.getState().nodes.at(-1)!;
  mendNode(canvas, id, getActiveModelIds());
  const shown = canvas.getNode(id)!;
  expect(shown).toMatchObject({ parentIds: ['photo 0', 'photo 390'], videoModel });
  expect(shown.choice?.modelId).toBeUndefined();
});
