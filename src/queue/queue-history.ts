import { isLive, type QueueJob } from './queue-job.ts';

export const queueEntryReadKey = ({ runId, jobId, nodeId, status }: QueueJob) =>
  [runId, jobId, nodeId, status].join(':');

export const isFinishedQueueEntry = ({ status }: QueueJob) =>
  status === 'done' || status === 'failed';

type Test = (job: QueueJob) => boolean;

/** Newest first; what was seen as finished comes after everything else. */
export function sortHistory(jobs: readonly QueueJob[], wasSeen: Test) {
  const newest = jobs.toSorted((a, b) => b.order - a.order);
  const isRead = (job: QueueJob) => !isLive(job) && wasSeen(job);
  return { current: newest.filter((job) => !isRead(job)), read: newest.filter(isRead) };
}

/** What the closed indicator has to tell about jobs that finished unseen. */
export function findAlert(jobs: readonly QueueJob[], wasSeen: Test) {
  const unread = jobs.filter((job) => isFinishedQueueEntry(job) && !wasSeen(job));
  if (unread.some(({ status }) => status === 'failed')) return 'error';
  return unread.length > 0 ? 'success' : undefined;
}
