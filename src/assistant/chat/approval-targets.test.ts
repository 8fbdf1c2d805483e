/*
 * Checks the texts of an approval question: the names that `approvalTargets` gives to nodes, and
 * the differences that `describeChanges` reports.
 */
import { expect, test } from 'vitest';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { indexNodes } from '../../document/node-index.ts';
import { approvalTargets } from './approval-targets.ts';
import { describeChanges } from './describe-order.ts';

test('a question names cards as the queue does, by their title or their first words', () => {
  // Isn't among the nodes asked about, but is in the index, where the name of `fed` is found
  // through its parent.
  const words = makeNode('words', 'Text', { prompt: 'A lighthouse in fog' });
  const asked = [
    makeNode('named', 'Image', { calloutCode: '9A', title: 'Harbour' }),
    makeNode('unnamed', 'Image', { calloutCode: '9B', title: '', prompt: 'A photo of an owl' }),
    makeNode('fed', 'Image', { calloutCode: '9C', title: '', parentIds: ['words'] }),
  ];
  // The input is empty and so is the label map, so the expected names can come only from the nodes
  // and the index.
  const call = { toolCallId: '1', toolName: 'queueNodes', input: {}, frontendExecuted: true };
  const targets = approvalTargets(call, new Map(), { nodes: asked }, indexNodes([words, ...asked]));
  expect(targets.map(({ label }) => label)).toEqual(['Harbour', 'Owl', 'Lighthouse in fog']);
});

test('a question tells what was changed beside the words', () => {
  const settings = { aspectRatio: '16:9', resolution: '2K', webSearch: false };
  const before = makeNode('owl', 'Image', { imageModel: 'fal-nano-banana-2', ...settings });
  // `webSearch` goes from false to true here, yet is missing from the expected text because
  // booleans are filtered out.
  const managed = { imageModel: 'morlavex-nano-banana-2', webSearch: true };
  const now = { ...before, ...managed, prompt: 'An owl', aspectRatio: '1:1' };
  expect(describeChanges(before, now)).toBe('Image instead of Nano Banana 2, 1:1 instead of 16:9');
  // A new prompt alone gives an empty string, since only the model and its settings are compared.
  expect(describeChanges(before, { ...before, prompt: 'An owl' })).toBe('');
  const drawn = makeNode('owl', 'Image', { imageModel: 'runware-gpt-image-2', resolution: '1K' });
  // This model's 4K makes pictures in 2K, and its panel says so.
  expect(describeChanges(drawn, { ...drawn, resolution: '4K' })).toBe('2K instead of 1K');
});
