/*
 * Checks where new cards land and which model they begin with when they are added from photos.
 * Each test opens a document with three photos, runs the action from the right side of some of
 * them, then mends the new node as a separate step before looking at it. The canvas store is the
 * real one, while the view around it is replaced.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { MORLAVEX_IMAGE_LITE_MODEL } from '../../../shared/morlavex-managed-models.ts';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { EMPTY_DOCUMENT } from '../../document/document.ts';
import { mendNode } from '../../document/mend-nodes.ts';
import { getNodeBoxes } from '../../document/places/node-size.ts';
import { boxesMeet } from '../../document/places/points.ts';
import { canvas } from '../../document/store.ts';
import { getActiveModelIds } from '../../models/active-models.ts';
import { rememberLastModelForType, resetSessionModelMemory } from '../../models/model-memory.ts';
import { useProviderStatuses } from '../../providers/provider-status.ts';
import { addNode } from './add-node.ts';

// Fixes the view at 1200 by 800 with its middle at 600, 400, so no rendered surface is needed.
vi.mock('../surface/surface-element.ts', () => ({
  visibleArea: () => ({ left: 0, top: 0, right: 1200, bottom: 800 }),
  middleOfView: () => ({ x: 600, y: 400 }),
}));
vi.mock('../view/focus.ts', () => ({ isInSight: () => true, revealNewNodes: vi.fn() }));

// The first test remembers a model for a type, which would otherwise carry over into the next one.
beforeEach(resetSessionModelMemory);

/**
 * The left edges are 390 apart, so a card added to the right of the first photo finds others in
 * its way.
 */
const photos = [0, 390, 780].map((x) =>
  makeNode(`photo ${x}`, 'Image', {
    x,
    status: 'success',
    resultUrl: '/photo.jpg',
    resultAspectRatio: '3/4',
    isUploadedAsset: true,
  }),
);

test.each([
  ['that is asked for', 'Image', MORLAVEX_IMAGE_LITE_MODEL.id, '3:4', 365],
  ['that a picture gets by itself', 'Image', 'fal-seedream-5-pro', undefined, 365],
  ['that a clip gets by itself', 'Video', 'fal-kling-3.0', undefined, 385],
] as const)(
  'a card for an upright photo among others has room for an upright result %s',
  (_shape, type, modelId, aspectRatio, width) => {
    // Two of the three cases use a `fal` model, so that provider must count as set up.
    useProviderStatuses.setState({ fal: { status: 'valid', keyValues: {} } });
    rememberLastModelForType(type, modelId);
    canvas.open({ ...EMPTY_DOCUMENT, nodes: photos });
    addNode(type).run({ nodeIds: ['photo 0'], side: 'right' } as never);
    // The added node is the last in the list.
    const { id } = canvas.getState().nodes.at(-1)!;
    mendNode(canvas, id, getActiveModelIds());
    expect(canvas.getNode(id)).toMatchObject({ parentIds: ['photo 0'], aspectRatio });

    // The result is a little taller than 3:4. At a width of 365, 7/10 makes it about 521 high
    // instead of 487, so room kept for the exact ratio alone could be too small.
    const patch = { status: 'success', resultUrl: '/a', resultAspectRatio: '7/10' } as const;
    canvas.changeWithoutUndo({ kind: 'patch', id, patch });
    // Reversed, so that the new card's box comes first and the photos' boxes follow.
    const [result, ...others] = getNodeBoxes(canvas.getState().nodes).toReversed();
    expect(result!.right - result!.left).toBe(width);
    expect(others.filter((box) => boxesMeet(box, result!))).toEqual([]);
  },
);

test('a clip between two photos begins with a model that takes both, as if it were the usual one', () => {
  canvas.open({ ...EMPTY_DOCUMENT, nodes: photos });
  addNode('Video').run({ nodeIds: ['photo 0', 'photo 390'], side: 'right' } as never);
  const { id, videoModel } = canvas.getState().nodes.at(-1)!;
  mendNode(canvas, id, getActiveModelIds());
  // Mending must leave `videoModel` as it was when added, which shows that the first choice
  // already took both photos.
  const shown = canvas.getNode(id)!;
  expect(shown).toMatchObject({ parentIds: ['photo 0', 'photo 390'], videoModel });
  // The model isn't recorded as a choice on the node.
  expect(shown.choice?.modelId).toBeUndefined();
});
