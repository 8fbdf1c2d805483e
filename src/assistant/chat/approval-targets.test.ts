import { expect, test } from 'vitest';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { indexNodes } from '../../document/node-index.ts';
import { approvalTargets } from './approval-targets.ts';

test('a question names cards as the queue does, by their title or their first words', () => {
  const words = makeNode('words', 'Text', { prompt: 'A lighthouse in fog' });
  const asked = [
    makeNode('named', 'Image', { calloutCode: '9A', title: 'Harbour' }),
    makeNode('unnamed', 'Image', { calloutCode: '9B', title: '', prompt: 'A photo of an owl' }),
    makeNode('fed', 'Image', { calloutCode: '9C', title: '', parentIds: ['words'] }),
  ];
  const call = { toolCallId: '1', toolName: 'queueNodes', input: {}, frontendExecuted: true };
  const targets = approvalTargets(call, new Map(), asked, indexNodes([words, ...asked]));
  expect(targets.map(({ label }) => label)).toEqual(['Harbour', 'Owl', 'Lighthouse in fog']);
});
