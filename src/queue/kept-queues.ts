import { messageOf } from '../../shared/failure.ts';
import { callShell } from '../backend/shell.ts';
import { type QueueStorage, workflowIdOf } from './queue-snapshot.ts';

const queues = new Map<string, string>();

/**
 * The queues of projects, which the shell writes down at once. The browser would write its own storage
 * seconds later, and a killed application would forget what it was asked for.
 */
export const keptQueues: QueueStorage = {
  getItem: (key) => queues.get(workflowIdOf(key)) ?? null,
  setItem: (key, queue) => keep(workflowIdOf(key), queue),
  removeItem: (key) => keep(workflowIdOf(key), null),
};

/** To be awaited before a project opens: its queue goes on in the same moment. */
export async function recallQueue(workflowId: string) {
  const queue = await callShell('read-queue', { workflowId }).catch((error) => {
    console.warn('[Queue Debug] failed to read durable queue snapshot:', messageOf(error));
    return null;
  });
  if (queue === null) queues.delete(workflowId);
  else queues.set(workflowId, queue);
}

const changed = new Set<string>();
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
  for (const workflowId of changed) {
    changed.delete(workflowId);
    try {
      await callShell('keep-queue', { workflowId, queue: queues.get(workflowId) ?? null });
    } catch (error) {
      console.warn('[Queue Debug] failed to persist durable queue snapshot:', messageOf(error));
    }
  }
  isSending = false;
}
