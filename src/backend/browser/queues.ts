import { readStored } from '../read-stored.ts';
import { keyOf, keysFrom } from './drafts.ts';
import { storeInBrowser, whenStorageIsFull } from './page-storage.ts';

interface SavedJob {
  status: string;
  held?: boolean;
  mayStillCome?: boolean;
  cameLate?: boolean;
}

const jobsIn = (key: string) => readStored<{ queue?: SavedJob[] }>(key)?.queue ?? [];

export const readQueue = (workflowId: string) => localStorage.getItem(keyOf('queue', workflowId));

export function storeQueue(workflowId: string, queue: string | null, accountId?: string) {
  const key = keyOf('queue', workflowId, accountId);
  if (queue === null) localStorage.removeItem(key);
  else storeInBrowser(key, queue);
}

/** Whether nothing more can come of the job. */
const isOver = ({ status, mayStillCome, cameLate }: SavedJob) =>
  status !== 'queued' && status !== 'running' && (!mayStillCome || cameLate === true);

/** Removes the queues that have only finished jobs. */
whenStorageIsFull(() => {
  for (const key of keysFrom('morlavex.queue:')) {
    if (jobsIn(key).every(isOver)) localStorage.removeItem(key);
  }
});

/** The number of jobs that start automatically when the project is opened. */
export const countWaiting = (workflowId: string) =>
  jobsIn(keyOf('queue', workflowId)).filter(({ status, held }) => status === 'queued' && !held)
    .length;
