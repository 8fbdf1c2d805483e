import { countWithNoun } from '../../../shared/count.ts';
import { isLive, type QueueJob } from '../../queue/queue-job.ts';

/**
 * The jobs that have finished or failed since `before`, or whose result has arrived late. Cancelled ones
 * are left out.
 */
export function findEnded(jobs: readonly QueueJob[], before: readonly QueueJob[]) {
  const old = new Map(before.map((job) => [job.jobId, job]));
  return jobs.filter((job) => {
    const was = old.get(job.jobId);
    if (!was || !job.record || isLive(job)) return false;
    return job.cameLate ? !was.cameLate : isLive(was) && job.status !== 'cancelled';
  });
}

const MOST_BY_NAME = 3;

/**
 * A text that names what has finished and what has failed, with the reason. Jobs without a clear name,
 * or too many, are only counted.
 */
export function describeNews(ended: readonly QueueJob[]) {
  const late = ended.filter(({ cameLate }) => cameLate);
  const [done, failed] = [true, false].map((isDone) =>
    ended.filter(({ status, cameLate }) => !cameLate && (status === 'done') === isDone),
  ) as [QueueJob[], QueueJob[]];
  const reasons = new Set(failed.map(({ record }) => record?.reason ?? 'Generation failed'));
  return [
    done.length > 0 && `${nameAll(done)} ${done.length === 1 ? 'is' : 'are'} ready.`,
    late.length > 0 && `A result for ${nameAll(late)} came later. The queue can add it.`,
    failed.length > 0 && `${nameAll(failed)} failed: ${[...reasons].join(' ')}`,
  ]
    .filter(Boolean)
    .join(' ');
}

function nameAll(jobs: readonly QueueJob[]) {
  const names = new Set(jobs.map(({ record }) => `“${record?.title}”`));
  const areTold = jobs.length <= MOST_BY_NAME && names.size === jobs.length;
  return areTold ? new Intl.ListFormat('en').format(names) : countWithNoun(jobs.length, 'node');
}
