/*
 * Checks the cost sentence for a group of image nodes and for a single one.
 */
import { expect, test } from 'vitest';
import { makeNode } from '../../tests/kit/make-node.ts';
import { indexNodes } from '../document/node-index.ts';
import { describeCost } from './describe-cost.ts';

test('whoever generates several cards reads how many pictures they make, and who pays', () => {
  const boats = makeNode('boats', 'Image', { imageModel: 'fal-nano-banana-2', variationCount: 4 });
  const owl = makeNode('owl', 'Image', { imageModel: 'fal-nano-banana-2' });
  const index = indexNodes([boats, owl]);
  // Four variations plus one make 5, more than the 2 nodes, so the count appears.
  expect(describeCost([boats, owl], index)).toBe(
    'Makes 5 results. Charged to your own Fal AI key.',
  );
  // One result for one node isn't more, so only the payer remains.
  expect(describeCost([owl], index)).toBe('Charged to your own Fal AI key.');
});
