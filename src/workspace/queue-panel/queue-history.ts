import { isLive, type QueueJob } from '../../queue/queue-job.ts';

export const isFinishedQueueEntry = ({ status }: QueueJob) =>
  status === 'done' || status === 'failed';

/** Newest first; what was seen as finished comes after everything else. */
export function sortHistory(jobs: readonly QueueJob[]) {
  const newest = jobs.toSorted((a, b) => b.order - a.order);
  const isOver = (job: QueueJob) => !isLive(job) && job.isRead === true;
  return { current: newest.filter((job) => !isOver(job)), read: newest.filter(isOver) };
}

/** What the closed indicator has to tell about jobs that finished unseen. */
export function findAlert(jobs: readonly QueueJob[]) {
  const unread = jobs.filter((job) => (isFinishedQueueEntry(job) || job.cameLate) && !job.isRead);
  if (unread.some(({ status }) => status === 'failed')) return 'error';
  return unread.length > 0 ? 'success' : undefined;
}
