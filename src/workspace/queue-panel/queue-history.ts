import { isLive, type QueueJob } from '../../queue/queue-job.ts';

export const isFinishedQueueEntry = ({ status }: QueueJob) =>
  status === 'done' || status === 'failed';

/** The jobs with the newest first. Finished ones that the person has seen are listed separately. */
export function sortHistory(jobs: readonly QueueJob[]) {
  const newest = jobs.toSorted((a, b) => b.order - a.order);
  const isOver = (job: QueueJob) => !isLive(job) && job.isRead === true;
  return { current: newest.filter((job) => !isOver(job)), read: newest.filter(isOver) };
}

/** The colour of the closed button when jobs have finished that the person has not seen. */
export function findAlert(jobs: readonly QueueJob[]) {
  const unread = jobs.filter((job) => (isFinishedQueueEntry(job) || job.cameLate) && !job.isRead);
  if (unread.some(({ status }) => status === 'failed')) return 'error';
  return unread.length > 0 ? 'success' : undefined;
}
