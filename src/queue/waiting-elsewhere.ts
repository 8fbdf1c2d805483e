import { countWithNoun } from '../../shared/count.ts';
import { messageOf } from '../../shared/failure.ts';
import type { WaitingQueue } from '../../shared/library-documents.ts';
import { callShell } from '../backend/shell.ts';
import { canvas } from '../document/store.ts';

const isOpen = ({ workflowId }: WaitingQueue) => workflowId === canvas.getState().workflowId;

/**
 * The queued generations that no window works on. They wait until their project is opened again. In a
 * browser, a closed tab can have left some for the open project, too.
 */
export async function findWaitingElsewhere(): Promise<WaitingQueue[]> {
  const waiting = await callShell('waiting-queues').catch((error) => {
    console.warn('[Queue Debug] failed to look for waiting queues:', messageOf(error));
    return [];
  });
  return waiting.filter((queue) => !window.morlavex || !isOpen(queue));
}

export function describeWaiting(queue: WaitingQueue) {
  const { title = 'Untitled', count } = queue;
  const waiting = countWithNoun(count, 'generation waits', 'generations wait');
  return isOpen(queue)
    ? `${waiting} since another tab was closed. This tab takes over within a minute.`
    : `${waiting} until your other project “${title}” is open again.`;
}
