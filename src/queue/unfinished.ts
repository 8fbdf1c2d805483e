import { countWithNoun } from '../../shared/count.ts';
import { getGenerationStatus } from '../backend/generation.ts';
import { readQueue } from '../backend/kept-queues.ts';
import { isLive, type QueueJob } from './queue-job.ts';
import { readSnapshot } from './queue-snapshot.ts';

/** What is made or to be made in a project, open or not, and what that means for whoever deletes it. */
export async function describeUnfinished(workflowId: string): Promise<string | undefined> {
  const kept = await readQueue(workflowId).catch(() => null);
  const live = readSnapshot({ getItem: () => kept }, workflowId)?.queue.filter(isLive) ?? [];
  const waiting = live.filter(({ status }) => status === 'queued');
  const running = live.filter(({ status }) => status === 'running');
  const isPending = await Promise.all(running.map((job) => isStillMade(job, workflowId)));
  const pending = isPending.filter(Boolean).length;
  const unfinished = waiting.length + pending;
  if (unfinished === 0) return undefined;
  const [what, it] = unfinished === 1 ? ['isn’t', 'It'] : ['aren’t', 'What is being made'];
  const costs = pending > 0 ? ` ${it} may still be charged.` : '';
  return `${countWithNoun(unfinished, 'generation')} in it ${what} finished.${costs}`;
}

/** The queue of a project that isn't open doesn't hear when its last orders end. */
async function isStillMade({ nodeId, jobId }: QueueJob, workflowId: string) {
  const answer = await getGenerationStatus(nodeId, workflowId, jobId).catch(() => undefined);
  return answer?.status === 'pending';
}
