/*
 * Checks that a photo put into an image card clears its imageModel, and that the file's name
 * replaces a default title but not one of its own. Uploading and measuring are mocked, so no
 * backend or real picture is needed.
 */
import { expect, test, vi } from 'vitest';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { EMPTY_DOCUMENT } from '../../document/document.ts';
import { canvas } from '../../document/store.ts';
import { fillNode } from './fill-node.ts';

vi.mock('../../backend/media.ts', () => ({
  uploadMedia: async () => ({ url: '/library/images/a.jpg' }),
}));
vi.mock('../../generation/measure-results.ts', () => ({ measurePicture: async () => '3/4' }));

test('a card has the name of the photo that fills it unless it has one of its own, and no model', async () => {
  const card = { imageModel: 'rich', model: 'rich' };
  const nodes = [
    makeNode('new', 'Image', { ...card, title: 'Image' }),
    makeNode('named', 'Image', { ...card, title: 'Bouquet for Anna' }),
  ];
  canvas.open({ ...EMPTY_DOCUMENT, nodes });
  // The file has no bytes, as neither mock reads it. Only its name matters, which loses the .jpg.
  for (const { id } of nodes) await fillNode(id, new File([], 'IMG_2041.jpg'));
  const filled = canvas.getNodes(['new', 'named']);
  expect(filled.map(({ title }) => title)).toEqual(['IMG_2041', 'Bouquet for Anna']);
  expect(filled.map(({ imageModel }) => imageModel)).toEqual([undefined, undefined]);
});
