/*
 * Turns what the backend last reported and the queue's own job status into a stage, a finer
 * substate and a tone, and joins the first two into one line of text. The rules run from final
 * outcomes to vaguer signs of progress and the first match wins, so their order matters.
 */
import type { QueueJobStatus } from '../../shared/agent/queue-ledger.ts';
import { lowerCaseOf as normalizeStageToken } from '../../shared/fields.ts';
import type { GenerationStatusResponse } from '../../shared/generation-answers.ts';

/** The latest status of a running generation from the backend. */
type LiveStatus = Partial<GenerationStatusResponse>;

interface QueueJobStage {
  stage: 'Preparing' | 'Generating' | 'Saving' | 'Complete' | 'Failed' | 'Cancelled';
  /**
   * Absent for a cancelled job, whose label is then the stage alone.
   */
  substate?: string;
  tone: 'active' | 'recovering' | 'success' | 'error';
}

/** The warning when a generation is cancelled after its order was sent. */
export const LATE_RESULT = 'It may still be charged. A result that comes later waits in the queue.';

/** The stage of a job for the queue panel. The backend's status takes precedence over the queue's. */
export function getQueueJobStage(live: LiveStatus | undefined, job: QueueJobStatus): QueueJobStage {
  const { status, label, detail, errorMessage, provider = 'Provider' } = live ?? {};
  const phase = normalizeStageToken(live?.phase);
  const providerState = normalizeStageToken(live?.providerState);
  // A label from the backend replaces the substate given here, even one taken from the detail.
  const active = (stage: QueueJobStage['stage'], substate: string): QueueJobStage => ({
    stage,
    substate: label || substate,
    tone: 'active',
  });

  // Comes first, so a result that arrives after cancelling doesn't turn the job into a complete
  // one.
  if (job === 'cancelled') return { stage: 'Cancelled', tone: 'active' };
  // An error from the backend also outranks a job that the queue has as done.
  if (status === 'error' || job === 'failed' || job === 'blocked') {
    const substate = errorMessage || detail || 'Generation failed';
    return { stage: 'Failed', substate, tone: 'error' };
  }
  if (status === 'success' || job === 'done') {
    // With an error, some of the results are missing.
    return { stage: 'Complete', substate: errorMessage || 'Result saved', tone: 'success' };
  }
  if (['saving', 'downloading', 'attaching'].includes(phase)) {
    return active('Saving', detail || 'Saving result to your library');
  }
  if (phase === 'reconnecting' || providerState === 'recovering') {
    return { ...active('Generating', `Reconnecting to ${provider}`), tone: 'recovering' };
  }
  // A job still queued stays here even if the phase is "submitting", because that is looked at
  // later.
  if (phase === 'queued' || phase === 'preparing' || job === 'queued') {
    return active('Preparing', job === 'queued' ? 'Waiting in queue' : 'Preparing request');
  }
  if (phase === 'submitting') return active('Generating', `Submitting to ${provider}`);
  if (providerState === 'queued') return active('Generating', `Queued at ${provider}`);
  return active(
    'Generating',
    providerState === 'processing' || providerState === 'running'
      ? `${provider} is generating`
      : 'Generation in progress',
  );
}

export function formatQueueStageLabel(live: LiveStatus | undefined, job: QueueJobStatus) {
  const { stage, substate } = getQueueJobStage(live, job);
  // Avoids “Generating · Generating” when the backend's label only repeats the stage.
  return substate && substate !== stage ? `${stage} · ${substate}` : stage;
}
