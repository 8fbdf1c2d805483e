/*
 * Checks how edited pictures reach the canvas, with the real document store but mocks for saving,
 * notes and the view. A test takes the picture with edit(), may then change the canvas as a user
 * could during the editing, and saves. The nodes and notes left at the end tell whether the source
 * was changed, a new node was placed beside it, or the canvas was left alone.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { NodePatch } from '../../../shared/workflow-node.ts';
import { EMPTY_DOCUMENT } from '../../document/document.ts';
import { createBlankNode } from '../../document/node-factory.ts';
import { getNodeWidth } from '../../document/places/node-size.ts';
import { canvas } from '../../document/store.ts';
import { saveImageDataUrlAsNode } from '../../generation/uploaded-nodes.ts';
import { showNote } from '../../ui/alerts.tsx';
import type { EditedPicture } from '../../ui/open-view.ts';
import { pictureToEdit, saveEditedImage } from './edited-pictures.ts';

vi.mock('../../ui/alerts.tsx', () => ({ showNote: vi.fn() }));
vi.mock('../view/focus.ts', () => ({ revealNewNodes() {} }));
vi.mock('../surface/surface-element.ts', () => ({
  visibleArea: () => ({ left: 0, top: 0, right: 1200, bottom: 800 }),
  middleOfView: () => ({ x: 600, y: 400 }),
}));
// The data URL becomes the id, so a test can name the new nodes beforehand: 'a' gives the id a and
// the result /a.png.
vi.mock('../../generation/uploaded-nodes.ts', () => ({
  saveImageDataUrlAsNode: vi.fn(async ({ dataUrl, prompt }) => ({
    ...createBlankNode('Image', 0, 0),
    id: dataUrl,
    prompt,
    resultUrl: `/${dataUrl}.png`,
    resultAspectRatio: '1/1',
    status: 'success',
  })),
}));

const source = { ...createBlankNode('Image', 100, 50), resultUrl: '/lake.png', title: 'Lake' };
const { id } = source;

beforeEach(() => {
  // Calls would otherwise add up over the tests, and toHaveBeenCalledOnce would fail from the
  // second deleted or changed source on.
  vi.mocked(showNote).mockClear();
  canvas.open({ ...EMPTY_DOCUMENT, nodes: [source] });
});

const edit = () => pictureToEdit(id) as EditedPicture;
const overwrite = (picture: EditedPicture) =>
  saveEditedImage(picture, { dataUrls: ['new'], title: '', mode: 'overwrite' });
const added = () => canvas.getState().nodes.filter((node) => node.id !== id);

test('each part that was cut out stands beside its source, in a row, and is selected', async () => {
  await saveEditedImage(edit(), { dataUrls: ['a', 'b', 'c'], title: ' Shore ', mode: 'new-node' });
  // 140 and 24 repeat the spaces in edited-pictures.ts and must change with them. With a card 300
  // wide, the row would start at 540, 864 and 1188.
  const first = 100 + getNodeWidth(source) + 140;
  const step = getNodeWidth(source) + 24;
  expect(added()).toMatchObject(
    [0, 1, 2].map((place) => ({
      title: 'Shore',
      x: first + place * step,
      y: 50,
      parentIds: [id],
      isEditedAsset: true,
    })),
  );
  // Three different values also rule out that the code is missing, as three times undefined would
  // count as one.
  expect(new Set(added().map(({ calloutCode }) => calloutCode)).size).toBe(3);
  expect(canvas.getState().selectedNodeIds).toEqual(['a', 'b', 'c']);
});

test('the source itself changes in one step', async () => {
  await overwrite(edit());
  // The empty title given by overwrite() falls back to the title of the source.
  expect(canvas.getNode(id)).toMatchObject({ resultUrl: '/new.png', title: 'Lake' });
  expect(added()).toEqual([]);
  // A single undo has to bring the old picture back, so picture and title must change in the same
  // edit.
  canvas.undo();
  expect(canvas.getNode(id)?.resultUrl).toBe('/lake.png');
});

test.each<{ name: string; patch?: NodePatch }>([
  { name: 'has been deleted' },
  { name: 'is being made anew', patch: { status: 'loading' } },
  { name: 'shows nothing but another picture', patch: { resultUrl: '/sea.png' } },
])('a source that $name loses nothing to the edited picture', async ({ patch }) => {
  const picture = edit();
  // This runs after edit() and before the saving, so the picture in hand describes a source that
  // is no longer like that. Without a patch, the source is removed.
  canvas.edit(patch ? { kind: 'patch', id, patch } : { kind: 'remove', ids: [id] });
  const before = canvas.getNode(id);
  await overwrite(picture);
  expect(canvas.getNode(id)).toEqual(before);
  // A deleted source can't be a parent, so the new node then has none.
  expect(added()).toMatchObject([{ resultUrl: '/new.png', parentIds: before ? [id] : [] }]);
  expect(showNote).toHaveBeenCalledOnce();
});

test('another project that was opened meanwhile gets nothing', async () => {
  const picture = edit();
  canvas.open(EMPTY_DOCUMENT);
  await overwrite(picture);
  expect(canvas.getState().nodes).toEqual([]);
  expect(vi.mocked(showNote).mock.lastCall?.[0]).toContain('in the history');
});

test('a part that could not be saved leaves the canvas as it was', async () => {
  const nowhere = { ...source, resultUrl: undefined };
  // The first crop is saved and the second comes back without an address. The message counts from
  // 1, and the first crop must not be placed alone.
  vi.mocked(saveImageDataUrlAsNode).mockResolvedValueOnce(source).mockResolvedValueOnce(nowhere);
  const crops = { dataUrls: ['a', 'b'], title: '', mode: 'new-node' } as const;
  await expect(saveEditedImage(edit(), crops)).rejects.toThrow(
    'Edited crop 2 did not return a persisted URL.',
  );
  expect(added()).toEqual([]);
});
