import { messageOf } from '../../shared/failure.ts';
import { findLineChanges } from '../../shared/line-changes.ts';
import { callShell } from './shell.ts';

const queues = new Map<string, string>();

/** The queue names its project at the end of the key, as in the browser's own storage. */
const workflowIdOf = (key: string) => key.slice(key.indexOf(':') + 1);

/**
 * The queues of projects, which the shell writes down at once. The browser would write its own storage
 * seconds later, and a killed application would forget what it was asked for.
 */
export const keptQueues: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'> = {
  getItem: (key) => queues.get(workflowIdOf(key)) ?? null,
  setItem: (key, queue) => keep(workflowIdOf(key), queue),
  removeItem: (key) => keep(workflowIdOf(key), null),
};

export const readQueue = (workflowId: string) => callShell('read-queue', { workflowId });

/** To be awaited before a project opens: its queue goes on in the same moment. */
export async function recallQueue(workflowId: string) {
  const queue = await readQueue(workflowId).catch((error) => {
    console.warn('[Queue Debug] failed to read durable queue snapshot:', messageOf(error));
    return null;
  });
  if (queue === null) queues.delete(workflowId);
  else queues.set(workflowId, queue);
}

const TRY_AGAIN_MS = 1000;
const changed = new Set<string>();
/** The queues as the shell has them. */
const written = new Map<string, string>();
let isSending = false;

function keep(workflowId: string, queue: string | null) {
  if (queue === null && !queues.delete(workflowId)) return;
  if (queue !== null) queues.set(workflowId, queue);
  changed.add(workflowId);
  send();
}

/** One message at a time: of a queue that changes faster than it is written, the newest state counts. */
async function send() {
  if (isSending) return;
  isSending = true;
  // A press that queues a thousand nodes changes the queue several times, and has enough to do.
  await new Promise((done) => setTimeout(done));
  for (const workflowId of changed) {
    changed.delete(workflowId);
    try {
      await write(workflowId, queues.get(workflowId) ?? null);
    } catch (error) {
      console.warn('[Queue Debug] failed to persist durable queue snapshot:', messageOf(error));
      await new Promise((done) => setTimeout(done, TRY_AGAIN_MS));
      changed.add(workflowId);
    }
  }
  isSending = false;
}

/** Of a thousand jobs each step changes a few, and each has a line of its own. */
async function write(workflowId: string, queue: string | null) {
  const before = written.get(workflowId);
  written.delete(workflowId);
  const isChanged =
    before !== undefined &&
    queue !== null &&
    (await callShell('change-queue', { workflowId, ...findLineChanges(before, queue) }).then(
      () => true,
      () => false,
    ));
  if (!isChanged) await callShell('keep-queue', { workflowId, queue });
  if (queue !== null) written.set(workflowId, queue);
}
