import { isLive } from '../queue-job.ts';
import { changeJob, type QueueChange, type QueueView } from './queue-change.ts';

/** What was given up has brought something after all, which is news. */
export function noteLateResult(jobId: string, { jobs }: QueueView): QueueChange[] {
  const job = jobs.get(jobId);
  return job ? [changeJob(job, { cameLate: true, isRead: false })] : [];
}

/** The order is known to have been sent. */
export function noteSent(jobId: string, { jobs }: QueueView): QueueChange[] {
  const job = jobs.get(jobId);
  return job && !job.isSent ? [changeJob(job, { isSent: true })] : [];
}

/** The person has seen how the jobs ended that are over. */
export const markRead = ({ jobs }: QueueView): QueueChange[] =>
  [...jobs.values()]
    .filter((job) => !isLive(job) && !job.isRead)
    .map((job) => changeJob(job, { isRead: true }));
