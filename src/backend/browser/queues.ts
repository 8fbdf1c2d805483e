import { readStored } from '../read-stored.ts';
import { keyOf, keysFrom, tabOf } from './drafts.ts';
import { storeInBrowser, whenStorageIsFull } from './page-storage.ts';
import { tab } from './tab.ts';

/** The part of a saved queue that is needed to put two of them together. */
interface SavedQueue {
  queue: SavedJob[];
  queueRuns?: unknown[];
}

interface SavedJob {
  jobId: string;
  nodeId: string;
  status: string;
  held?: boolean;
  updatedAt?: string;
  mayStillCome?: boolean;
  cameLate?: boolean;
}

/** Each tab has its own queue of a project. Otherwise one would overwrite the jobs of the other. */
const queueKey = (workflowId: string, accountId?: string) =>
  `${keyOf('queue', workflowId, accountId)}:${tab.id}`;
const queueKeys = (workflowId: string) => keysFrom(`${keyOf('queue', workflowId)}:`);

function read(key: string) {
  const saved = readStored<SavedQueue>(key);
  return Array.isArray(saved?.queue) ? saved : undefined;
}

export function storeQueue(workflowId: string, queue: string | null, accountId?: string) {
  const key = queueKey(workflowId, accountId);
  if (queue === null) localStorage.removeItem(key);
  else storeInBrowser(key, queue);
}

const lockOf = (workflowId: string, tabId: string) => `morlavex.queue:${workflowId}:${tabId}`;
/** Ends the locks of this tab, by project id. */
const releases = new Map<string, () => void>();

/** Shows the other tabs that this one works on the project's queue. */
const hold = (workflowId: string) =>
  new Promise<void>((isHeld) => {
    if (releases.has(workflowId)) return isHeld();
    const released = new Promise<void>((release) => releases.set(workflowId, release));
    navigator.locks.request(lockOf(workflowId, tab.id), () => {
      isHeld();
      return released;
    });
  });

/** Called with the project that is open in this tab, if there is one. */
export function holdQueue(workflowId: string | undefined) {
  for (const [id, release] of releases) {
    if (id === workflowId) continue;
    releases.delete(id);
    release();
  }
  if (workflowId) hold(workflowId);
}

/** The locks of all tabs as they were when the browser was last asked. */
let heldLocks: ReadonlySet<string | undefined> = new Set();

/** The keys of the queues on which no tab works: their tab was closed, or shows another project. */
async function findLeftQueues(workflowId: string) {
  const { held = [] } = await navigator.locks.query();
  heldLocks = new Set(held.map(({ name }) => name));
  return queueKeys(workflowId).filter((key) => !heldLocks.has(lockOf(workflowId, tabOf(key))));
}

const isLive = ({ status }: SavedJob) => status === 'queued' || status === 'running';

/** Whether nothing more can come of the job. */
const isOver = (job: SavedJob) => !isLive(job) && (!job.mayStillCome || job.cameLate === true);

/** Removes the queues of all projects that aren't open and have only finished jobs. */
function forgetFinished() {
  const projectOf = (key: string) => key.slice(0, key.lastIndexOf(':'));
  const isOpen = (key: string) => {
    const workflowId = decodeURIComponent(projectOf(key).replace(/^.*:/, ''));
    const isOpenElsewhere = tabOf(key) !== tab.id && heldLocks.has(lockOf(workflowId, tabOf(key)));
    return releases.has(workflowId) || isOpenElsewhere;
  };
  // All tabs together: a finished job also tells that an earlier one of the same node is outdated.
  for (const keys of Map.groupBy(keysFrom('morlavex.queue:'), projectOf).values()) {
    const isNeeded = keys.some((key) => isOpen(key) || !read(key)?.queue.every(isOver));
    if (!isNeeded) for (const key of keys) localStorage.removeItem(key);
  }
}
whenStorageIsFull(forgetFinished);

/**
 * Adds the jobs of another tab to a queue. A job whose node was ordered again since is left out, because
 * the person would pay twice.
 */
function addJobs(own: SavedQueue | undefined, other: SavedQueue): SavedQueue {
  if (!own) return other;
  const isReplaced = (job: SavedJob) =>
    own.queue.some(
      (known) =>
        known.jobId === job.jobId ||
        (isLive(job) &&
          known.nodeId === job.nodeId &&
          (isLive(known) || (known.updatedAt ?? '') > (job.updatedAt ?? ''))),
    );
  return {
    ...own,
    queue: [...own.queue, ...other.queue.filter((job) => !isReplaced(job))],
    queueRuns: [...(own.queueRuns ?? []), ...(other.queueRuns ?? [])],
  };
}

/** Two tabs that look at the same time must not both take the same jobs. */
const takeInTurn = (workflowId: string, take: () => Promise<void>) =>
  navigator.locks.request(`morlavex.queue:${workflowId}`, take);

/** Moves the queue of another tab to this one. Without room for it, it stays where it is. */
function takeOver(key: string, workflowId: string) {
  const left = read(key);
  const own = queueKey(workflowId);
  try {
    if (left) storeInBrowser(own, JSON.stringify(addJobs(read(own), left)));
    localStorage.removeItem(key);
  } catch {}
}

/** The queue with which a project opens in this tab. It takes over what other tabs have left. */
export async function openQueue(workflowId: string) {
  const own = queueKey(workflowId);
  if (releases.has(workflowId)) return localStorage.getItem(own);
  await takeInTurn(workflowId, async () => {
    await hold(workflowId);
    for (const key of await findLeftQueues(workflowId)) takeOver(key, workflowId);
  });
  return localStorage.getItem(own);
}

let leftBefore: readonly string[] = [];

/**
 * Gives the open project the queues that other tabs have left since. `add` answers whether it has taken the
 * jobs. A tab that is only loaded again wants its own back, so a queue has to be left in two calls in a row.
 */
export const takeLeftQueues = (workflowId: string, add: (queue: string) => Promise<boolean>) =>
  takeInTurn(workflowId, async () => {
    const left = await findLeftQueues(workflowId);
    for (const key of left) {
      const queue = leftBefore.includes(key) && localStorage.getItem(key);
      if (queue && releases.has(workflowId) && (await add(queue))) takeOver(key, workflowId);
    }
    leftBefore = left;
  });

/** The jobs of a project in all tabs, as one queue. */
export function readQueue(workflowId: string) {
  const queues = queueKeys(workflowId).flatMap((key) => read(key) ?? []);
  return queues.length > 0 ? JSON.stringify(queues.reduce(addJobs)) : null;
}

/** The number of jobs that start automatically when the project is opened. */
export async function countWaiting(workflowId: string) {
  const left = await findLeftQueues(workflowId);
  return left
    .flatMap((key) => read(key)?.queue ?? [])
    .filter(({ status, held }) => status === 'queued' && !held).length;
}
