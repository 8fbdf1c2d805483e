/*
 * Checks how library assets become "/" choices, and how their chips join a node without repeating
 * a reference. The chips are made by `mentionAsset`, added by `withChip` and read by
 * `assemblePrompt`, which puts their text before the node's own prompt.
 */
import { expect, test } from 'vitest';
import type { LibraryAsset } from '../../../shared/library-documents.ts';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { EMPTY_DOCUMENT } from '../../document/document.ts';
import { assemblePrompt } from '../../document/inputs/prompt.ts';
import { indexNodes } from '../../document/node-index.ts';
import { canvas } from '../../document/store.ts';
import { listMentions, mentionAsset, withChip } from './reference-assets.ts';

const asset = (id: string, fields: object) =>
  ({ id, name: id, category: 'Character', url: `/${id}.png`, ...fields }) as LibraryAsset;

test('a character that is mentioned adds its description once, unless it is connected anyway', () => {
  const ada = mentionAsset(asset('ada-1815', { prompt: 'A woman with a top hat' })).chip!;
  const bo = mentionAsset(asset('bo', { referenceId: 'BO1' })).chip!;
  // Without a reference id or a style, the id comes from the first six characters of the asset's
  // id in capitals, and the kind from its category.
  expect(ada).toMatchObject({ referenceId: 'ADA-18', referenceKind: 'character' });

  const fed = makeNode('n', 'Image', { prompt: 'On a boat', parentIds: ['r'] });
  const nodes = [fed, makeNode('r', 'Character', { referenceId: 'BO1' })];
  // `withChip` looks up connected nodes in the shared canvas store, so the document must be open
  // before it is called.
  canvas.open({ ...EMPTY_DOCUMENT, nodes });
  const promptChips = withChip({ ...fed, promptChips: withChip(fed, ada) }, ada);
  expect(promptChips).toHaveLength(1);
  // The connected node has the reference id BO1 too, so the chip is left out although no chip of
  // that asset exists.
  expect(withChip(fed, bo)).toEqual([]);
  expect(assemblePrompt({ ...fed, promptChips }, indexNodes(nodes))).toBe(
    'A woman with a top hat\n\nOn a boat',
  );
});

test('only a reference with a description can be mentioned', () => {
  const assets = [asset('ada', { prompt: 'A woman' }), asset('photo', { prompt: '' })];
  expect(listMentions(assets).map(({ id }) => id)).toEqual(['ada']);
});
