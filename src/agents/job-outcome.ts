import { describeMissingResults } from '../../shared/missing-results.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import type { QueueJob } from '../queue/queue-job.ts';

/** The results or the error of a job. Other data of the generation is stored elsewhere. */
export function describeOutcome({ status, record }: QueueJob, node: WorkflowNode | undefined) {
  if (status === 'failed') return { errorMessage: node?.errorMessage };
  if (status !== 'done' || !record) return {};
  const { resultUrls = [], ordered = 1, reason } = record;
  const errorMessage = describeMissingResults(resultUrls.length, ordered, reason);
  return {
    resultUrls: resultUrls.map((url) => url.replace(/[?#].*/, '')),
    ...(errorMessage && { errorMessage }),
  };
}
