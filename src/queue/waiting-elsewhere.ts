/*
 * Asks the backend which projects have waiting queues, leaves out the project that is open in the
 * canvas, and words a remaining one as a sentence. A failed call is logged and counts as no
 * waiting queues, so it doesn't reach the caller as an error.
 */
import { countWithNoun } from '../../shared/count.ts';
import { messageOf } from '../../shared/failure.ts';
import type { WaitingQueue } from '../../shared/library-documents.ts';
import { callShell } from '../backend/shell.ts';
import { canvas } from '../document/store.ts';

/** The queued generations of other projects. They wait until their project is opened again. */
export async function findWaitingElsewhere(): Promise<WaitingQueue[]> {
  const waiting = await callShell('waiting-queues').catch((error) => {
    console.warn('[Queue Debug] failed to look for waiting queues:', messageOf(error));
    return [];
  });
  // Read after the answer has arrived, so a project opened during the call is the one left out.
  return waiting.filter(({ workflowId }) => workflowId !== canvas.getState().workflowId);
}

export function describeWaiting({ title = 'Untitled', count }: WaitingQueue) {
  const waiting = countWithNoun(count, 'generation waits', 'generations wait');
  return `${waiting} until your other project “${title}” is open again.`;
}
