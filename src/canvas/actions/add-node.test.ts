import { expect, test, vi } from 'vitest';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { EMPTY_DOCUMENT } from '../../document/document.ts';
import { getNodeBoxes } from '../../document/places/node-size.ts';
import { boxesMeet } from '../../document/places/points.ts';
import { canvas } from '../../document/store.ts';
import { addNode } from './add-node.ts';

vi.mock('../view/focus.ts', () => ({ isInSight: () => true, revealNodes: vi.fn() }));

test('a card for an upright photo among others has room for its upright result', () => {
  const photos = [0, 390, 780].map((x) =>
    makeNode(`photo ${x}`, 'Image', {
      x,
      status: 'success',
      resultUrl: '/photo.jpg',
      resultAspectRatio: '3/4',
      isUploadedAsset: true,
    }),
  );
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
