/*
 * Checks that an agent is told only of the pictures its own run added, without their query
 * strings, and of the shortfall against what was ordered.
 */
import { expect, test } from 'vitest';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { makeNode } from '../../tests/kit/make-node.ts';
import { indexNodes } from '../document/node-index.ts';
import type { QueueJob } from '../queue/queue-job.ts';
import { addOutcome, describeRun } from '../queue/run-record.ts';
import { describeOutcome } from './job-outcome.ts';

test('an agent hears what its own run has made, and how much of it is missing', () => {
  const before = makeNode('a', 'Image', { variationCount: 4, resultUrl: '/old.png' });
  const after: WorkflowNode = {
    ...before,
    status: 'success',
    resultUrls: ['/old.png', '/new.png?t=1'],
    carouselIndex: 1,
    errorMessage: 'Some variations failed',
  };
  // The record is taken from the node before the run, so '/old.png' is left out; one new picture
  // against a `variationCount` of 4 gives "1 of 4".
  const record = addOutcome(describeRun(before, indexNodes([before])), after);
  expect(describeOutcome({ status: 'done', record } as QueueJob, after)).toEqual({
    resultUrls: ['/new.png'],
    errorMessage: '1 of 4 results came. Some variations failed',
  });
});
