/*
 * Checks which words saveAsset sends to the mocked shell for a reference. Each case puts a node
 * and its possible sources into the canvas store, saves it and inspects the call. A generated
 * picture gives its prompt, an uploaded one gives none, and an edited copy takes the answer of its
 * source.
 */
import { expect, test, vi } from 'vitest';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { callShell } from '../../backend/shell.ts';
import { EMPTY_DOCUMENT } from '../../document/document.ts';
import { canvas } from '../../document/store.ts';
import { saveAsset } from './save-asset.ts';

vi.mock('../../backend/shell.ts', () => ({ callShell: vi.fn(async () => []) }));

const made = makeNode('made', 'Image', { prompt: 'A red-haired girl', resultUrl: '/made.png' });
const brought = { ...made, id: 'brought', prompt: 'IMG_4002', isUploadedAsset: true };
const editOf = (source: typeof made) => ({
  ...source,
  id: 'edited',
  parentIds: [source.id],
  isUploadedAsset: true,
  isEditedAsset: true,
});

/**
 * With carouselIndex 1 the second settings entry counts, so the expected words are "Ada, 40, blue
 * jacket" and not the node's own prompt.
 */
const tries = {
  ...made,
  id: 'tries',
  prompt: 'Ada, 30, red scarf',
  resultUrls: ['/a.png', '/b.png'],
  carouselIndex: 1,
  carouselSettings: [{ prompt: 'Ada, 70, long green coat' }, { prompt: 'Ada, 40, blue jacket' }],
};

test.each([
  { of: 'the second of two tries', node: tries, words: ['Ada, 40, blue jacket'] },
  { of: 'a generated picture', node: made, words: ['A red-haired girl'] },
  { of: 'its edited copy', node: editOf(made), words: ['A red-haired girl'] },
  { of: 'a file', node: brought, words: [] },
  { of: 'its edited copy', node: editOf(brought), words: [] },
])('a reference made of $of is described by $words', async ({ node, words }) => {
  // An edited copy names its source only by id, so the sources must be in the store before saving.
  canvas.open({ ...EMPTY_DOCUMENT, nodes: [made, brought, node] });
  await saveAsset(node, { mode: 'create', name: 'Anna', category: 'Character' });
  expect(callShell).toHaveBeenCalledWith(
    'save-library-asset',
    expect.objectContaining({
      promptCandidates: words,
      meta: { prompt: words[0] ?? '', styleId: undefined },
    }),
  );
  // Calls would otherwise pile up, and a case could pass on the matching call of an earlier one.
  vi.mocked(callShell).mockClear();
});
