import { countWithNoun } from '../../shared/count.ts';
import { getGenerationStatus } from '../backend/generation.ts';
import { readQueue } from '../backend/queue-storage.ts';
import { isLive, type QueueJob } from './queue-job.ts';
import { readSnapshot } from './queue-snapshot.ts';

/**
 * A warning for the deletion of a project, if it has unfinished generations. The project may be
 * closed.
 */
export async function describeUnfinished(workflowId: string): Promise<string | undefined> {
  const kept = await readQueue(workflowId).catch(() => null);
  const live = readSnapshot({ getItem: () => kept }, workflowId)?.queue.filter(isLive) ?? [];
  const waiting = live.filter(({ status }) => status === 'queued');
  const running = live.filter(({ status }) => status === 'running');
  const isPending = await Promise.all(running.map((job) => isStillRunning(job, workflowId)));
  const pending = isPending.filter(Boolean).length;
  const unfinished = waiting.length + pending;
  if (unfinished === 0) return undefined;
  const [what, it] = unfinished === 1 ? ['isn’t', 'It'] : ['aren’t', 'What is being made'];
  const costs = pending > 0 ? ` ${it} may still be charged.` : '';
  return `${countWithNoun(unfinished, 'generation')} in it ${what} finished.${costs}`;
}

/**
 * Asks the backend whether a job is still running. The saved queue of a closed project is out of
 * date.
 */
async function isStillRunning({ nodeId, jobId }: QueueJob, workflowId: string) {
  const answer = await getGenerationStatus(nodeId, workflowId, jobId).catch(() => undefined);
  return answer?.status === 'pending';
}
