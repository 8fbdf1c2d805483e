/*
 * Tests how saving and cancelling end the edit of a reference card, with the library replaced by a
 * promise that each test settles itself. That leaves room to type, deselect or open another
 * project while a save is pending. Every test starts with the editor open on a card whose picture
 * and prompt have already been changed.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { Failure } from '../../../shared/failure.ts';
import type { LibraryAsset } from '../../../shared/library-documents.ts';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { EMPTY_DOCUMENT } from '../../document/document.ts';
import { canvas } from '../../document/store.ts';
import { changeReferenceAsset } from '../../workflow/reference-assets.ts';
import { cancelReferenceEdit, saveReferenceEdit } from './finish-edit.ts';
import { beginReferenceEdit, useReferenceEdit } from './reference-edit.ts';

vi.mock('../../queue/index.ts', () => ({ cancelGeneration: vi.fn() }));
vi.mock('../../workflow/reference-assets.ts', () => ({ changeReferenceAsset: vi.fn() }));

const OWN = '/library/images/oil.png';
const SAVED = '/library/assets/Style/ink/oil.png';
const card = makeNode('a', 'Style', {
  title: 'Ink',
  prompt: 'Ink',
  referenceAssetId: 'ink',
  status: 'success',
  resultUrl: '/library/assets/Style/ink/ink.png',
});
const write = (prompt: string) => canvas.edit({ kind: 'patch', id: 'a', patch: { prompt } });
const show = () => canvas.getNode('a');

/**
 * Both belong to the latest call, so a save must have started before either is used.
 */
let answer: (asset: LibraryAsset) => void;
let refuse: (failure: Failure) => void;

beforeEach(() => {
  vi.clearAllMocks();
  vi.mocked(changeReferenceAsset).mockImplementation(
    () =>
      new Promise((done, fail) => {
        answer = done;
        refuse = fail;
      }),
  );
  canvas.open({ ...EMPTY_DOCUMENT, nodes: [card] });
  // The card has to be selected first: the editor closes at the first canvas change that finds it
  // unselected.
  canvas.select(['a']);
  beginReferenceEdit('a');
  canvas.changeWithoutUndo({ kind: 'patch', id: 'a', patch: { resultUrl: OWN } });
  write('Oil');
});

test('what is written while the library takes the card up stays', async () => {
  const saving = saveReferenceEdit();
  // The request has already left with “Oil”, since saving runs up to its first await at once.
  write('Oil, thick');
  answer({ prompt: 'Oil', imageUrls: [SAVED], faceIndex: 0 } as never as LibraryAsset);
  await saving;
  expect(changeReferenceAsset).toHaveBeenCalledExactlyOnceWith({
    assetId: 'ink',
    sourceImageUrl: OWN,
    faceIndex: 0,
    prompt: 'Oil',
  });
  expect(show()).toMatchObject({ resultUrl: SAVED, prompt: 'Oil, thick' });
  expect(useReferenceEdit.getState()).toEqual({});
});

// A 404 replaces the failure's own message; other failures are quoted after the card's name.
test.each([
  ['the disk is full', {}, '“Ink” could not be saved. The disk is full.'],
  ['the asset is gone', { statusCode: 404 }, '“Ink” is no longer in your library.'],
])('when %s, the card keeps what it has, and one hears of it', async (_case, fields, told) => {
  const failure = new Failure('The disk is full.', fields);
  const first = saveReferenceEdit();
  refuse(failure);
  await first;
  expect(useReferenceEdit.getState()).toMatchObject({ isSaving: false });
  expect(useReferenceEdit.getState().trouble).toContain(told);
  expect(show()).toMatchObject({ resultUrl: OWN, prompt: 'Oil' });

  const second = saveReferenceEdit();
  // Deselecting closes the editor, so the second save has nowhere to show its trouble and rejects
  // instead.
  canvas.select([]);
  refuse(failure);
  await expect(second).rejects.toThrow(told);
});

test('another project that was opened meanwhile is left alone', async () => {
  const saving = saveReferenceEdit();
  // The new project has a card with the same id, so finding the node is not enough to tell the
  // projects apart.
  canvas.open({ ...EMPTY_DOCUMENT, nodes: [card] });
  answer({ prompt: 'Oil', imageUrls: [SAVED], faceIndex: 0 } as never as LibraryAsset);
  await saving;
  expect(show()).toEqual(card);
});

test('cancelling brings the card back as it was, and undo what was changed', () => {
  cancelReferenceEdit();
  expect(show()).toMatchObject({ resultUrl: card.resultUrl, prompt: 'Ink' });
  // Cancelling is itself one undoable edit.
  canvas.undo();
  expect(show()).toMatchObject({ resultUrl: OWN, prompt: 'Oil' });
});
