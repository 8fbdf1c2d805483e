import { isLive } from '../queue-job.ts';
import { changeJob, type QueueChange, type QueueView } from './queue-change.ts';

/** Notes that a cancelled job has brought a result after all, and marks it as unseen. */
export function noteLateResult(jobId: string, { jobs }: QueueView): QueueChange[] {
  const job = jobs.get(jobId);
  return job ? [changeJob(job, { cameLate: true, isRead: false })] : [];
}

/** Notes that the job's order was sent to the provider. */
export function noteSent(jobId: string, { jobs }: QueueView): QueueChange[] {
  const job = jobs.get(jobId);
  return job && !job.isSent ? [changeJob(job, { isSent: true })] : [];
}

/** Marks all finished jobs as seen by the person. */
export const markRead = ({ jobs }: QueueView): QueueChange[] =>
  [...jobs.values()]
    .filter((job) => !isLive(job) && !job.isRead)
    .map((job) => changeJob(job, { isRead: true }));
