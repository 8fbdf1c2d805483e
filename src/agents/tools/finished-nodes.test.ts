import { expect, test } from 'vitest';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { isFinishedAsIs } from './finished-nodes.ts';

const made = { resultUrl: '/owl.png', prompt: 'An owl' };
const cases: [state: string, fields: Partial<WorkflowNode>, isFinished: boolean][] = [
  ['finished', { ...made, status: 'success' }, true],
  ['finished, and another take has failed', { ...made, status: 'error' }, true],
  ['being made anew', { ...made, status: 'loading' }, false],
  ['failed', { prompt: 'An owl', status: 'error' }, false],
  ['made with other words', { ...made, carouselSettings: [{ prompt: 'A cat' }] }, false],
];

test.each(cases)('a picture that is %s', (_state, fields, isFinished) => {
  expect(isFinishedAsIs(makeNode('owl', 'Image', fields), new Map())).toBe(isFinished);
});
