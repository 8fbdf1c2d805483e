import { messageOf } from '../../shared/failure.ts';
import { findLineChanges } from '../../shared/line-changes.ts';
import { pause } from '../../shared/pause.ts';
import { ownerOfWork } from './kept-for-account.ts';
import { callShell } from './shell.ts';

const queues = new Map<string, string>();

/** The id of the project, which the storage key of its queue ends with. */
const workflowIdOf = (key: string) => key.slice(key.indexOf(':') + 1);

/**
 * The queues of projects, stored by the shell. `localStorage` reaches the disk only seconds later, so
 * a crash would lose the latest jobs.
 */
export const queueStorage: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'> = {
  getItem: (key) => queues.get(workflowIdOf(key)) ?? null,
  setItem: (key, queue) => keep(workflowIdOf(key), queue),
  removeItem: (key) => keep(workflowIdOf(key), null),
};

export const readQueue = (workflowId: string) => callShell('read-queue', { workflowId });

/** Loads the queue of a project from the shell. Must be awaited before the project opens. */
export async function loadQueue(workflowId: string) {
  const known = queues.get(workflowId);
  const queue = await readQueue(workflowId).catch((error) => {
    console.warn('[Queue Debug] failed to read durable queue snapshot:', messageOf(error));
    return null;
  });
  // The project may be open already, with a queue that has changed meanwhile.
  if (known !== queues.get(workflowId)) return;
  if (queue === null) queues.delete(workflowId);
  else queues.set(workflowId, queue);
}

const TRY_AGAIN_MS = 1000;
/** The projects whose queue has changed, with the account that it belongs to. */
const changed = new Map<string, string | undefined>();
/** The queues as the shell has last stored them, by project id. */
const written = new Map<string, string>();
let isSending = false;

function keep(workflowId: string, queue: string | null) {
  if (queue === null && !queues.delete(workflowId)) return;
  if (queue !== null) queues.set(workflowId, queue);
  changed.set(workflowId, ownerOfWork());
  send();
}

/** Sends the changed queues to the shell, one at a time and each in its newest state. */
async function send() {
  if (isSending) return;
  isSending = true;
  // One click can change the queue several times, so it waits until all of that is done.
  await new Promise((done) => setTimeout(done));
  for (const [workflowId, accountId] of changed) {
    changed.delete(workflowId);
    try {
      await write({ workflowId, accountId }, queues.get(workflowId) ?? null);
    } catch (error) {
      console.warn('[Queue Debug] failed to persist durable queue snapshot:', messageOf(error));
      await pause(TRY_AGAIN_MS);
      if (!changed.has(workflowId)) changed.set(workflowId, accountId);
    }
  }
  isSending = false;
}

/** Sends only the changed lines if the shell knows the rest. Each job has its own line. */
async function write(
  project: { workflowId: string; accountId: string | undefined },
  queue: string | null,
) {
  const { workflowId } = project;
  const before = written.get(workflowId);
  written.delete(workflowId);
  const isChanged =
    before !== undefined &&
    queue !== null &&
    (await callShell('change-queue', { ...project, ...findLineChanges(before, queue) }).then(
      () => true,
      () => false,
    ));
  if (!isChanged) await callShell('keep-queue', { ...project, queue });
  if (queue !== null) written.set(workflowId, queue);
}
