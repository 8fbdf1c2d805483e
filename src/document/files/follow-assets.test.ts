/*
 * Checks how nodes keep up with a library asset they refer to. `followAssets` is given a node and
 * the assets by id, and returns a patch, or undefined when nothing differs. It serves cards, which
 * are linked by `referenceAssetId`, as well as the prompt chips of an image. `adoptAsset` is for
 * the card from which the asset was saved, and there the asset's pictures replace the whole list.
 */
import { expect, test } from 'vitest';
import type { LibraryAsset } from '../../../shared/library-documents.ts';
import type { NodePatch } from '../../../shared/workflow-node.ts';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { adoptAsset, followAssets } from './follow-assets.ts';

const url = (name: string) => `/library/assets/Style/ink/${name}.png`;
const assetWith = (names: string[], fields: Partial<LibraryAsset> = {}) =>
  ({
    id: 'ink',
    prompt: 'Ink',
    faceIndex: 0,
    imageUrls: names.map(url),
    ...fields,
  }) as LibraryAsset;

/**
 * `referenceSourcePrompt` holds the asset's words as the card last took them. A prompt equal to it
 * counts as untouched, any other as written by somebody.
 */
const cardWith = (fields: NodePatch) =>
  makeNode('a', 'Style', { referenceAssetId: 'ink', referenceSourcePrompt: 'Ink', ...fields });
/**
 * Lays the patch over the card, so that fields which the patch leaves out can be checked too.
 */
const follow = (fields: NodePatch, asset: LibraryAsset) => {
  const card = cardWith(fields);
  return { ...card, ...followAssets(card, new Map([[asset.id, asset]])) };
};

// Each row has a name, the card's fields, the names of the asset's pictures now, and the fields
// expected afterwards.
test.each<[string, NodePatch, string[], NodePatch]>([
  [
    'one picture was replaced',
    { resultUrl: url('old') },
    ['new'],
    { resultUrl: url('new'), resultUrls: undefined, carouselIndex: undefined },
  ],
  [
    'the one on show was replaced',
    { resultUrls: [url('a'), url('old'), url('c')], carouselIndex: 1 },
    ['a', 'b', 'c'],
    { resultUrl: url('b'), carouselIndex: 1 },
  ],
  [
    'another one than the one on show was replaced',
    { resultUrls: [url('a'), url('old'), url('c')], carouselIndex: 2 },
    ['a', 'b', 'c'],
    { resultUrl: url('c'), resultUrls: ['a', 'b', 'c'].map(url), carouselIndex: 2 },
  ],
  [
    'one was made on the card itself',
    { resultUrls: ['/library/images/own.png?t=1', url('old')], carouselIndex: 0 },
    ['a', 'b'],
    { resultUrls: ['/library/images/own.png?t=1', url('b')], carouselIndex: 0 },
  ],
])('a card follows its asset: %s', (_case, fields, names, expected) => {
  // Index 1 is picture b, yet the third case goes on showing c: the asset's face doesn't displace
  // a picture that still exists. In the first case the index lies beyond the single picture, which
  // is shown all the same.
  expect(follow(fields, assetWith(names, { faceIndex: 1 }))).toMatchObject(expected);
});

test('words follow unless somebody wrote others, and nothing changes twice', () => {
  const asset = assetWith(['a'], { prompt: 'Oil' });
  const followed = follow({ prompt: 'Ink', resultUrl: url('a') }, asset);
  expect(followed.prompt).toBe('Oil');
  expect(follow({ prompt: 'My ink' }, asset).prompt).toBe('My ink');
  // The card already has the asset's words and picture, so a second pass yields no patch.
  expect(followAssets(followed, new Map([['ink', asset]]))).toBeUndefined();
  const chip = { assetId: 'ink', prompt: 'Ink', thumbnailUrl: url('old') };
  const image = makeNode('b', 'Image', { promptChips: [chip, { prompt: 'Else' }] });
  // The exact comparison shows that the patch holds nothing but the chips. The chip without an
  // `assetId` stays as it is.
  expect(followAssets(image, new Map([['ink', { ...asset, url: url('a') }]]))).toEqual({
    promptChips: [{ ...chip, prompt: 'Oil', thumbnailUrl: url('a') }, { prompt: 'Else' }],
  });
});

test('the card that was saved has nothing of its own left, but for what was written since', () => {
  const asset = assetWith(['a', 'b'], { prompt: 'Oil', faceIndex: 1 });
  // The spaces around the prompt don't count as a change, and the card's own picture gives way to
  // b.
  const card = cardWith({ prompt: ' Oil ', resultUrls: [url('a'), '/library/images/own.png'] });
  expect(adoptAsset(card, asset)).toMatchObject({
    prompt: 'Oil',
    referenceSourcePrompt: 'Oil',
    resultUrl: url('b'),
    resultUrls: [url('a'), url('b')],
    carouselIndex: 1,
  });
  // Words added since saving stay, because the patch has no `prompt` at all.
  expect(adoptAsset({ ...card, prompt: 'Oil and' }, asset)).not.toHaveProperty('prompt');
});
