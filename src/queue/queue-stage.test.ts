/*
 * Pins down the wording of queue labels for pairs of a backend status and a job status, and the
 * tone of a reconnecting job. The label is built from the stage, so the table also covers the
 * order in which the stage's rules apply.
 */
import { expect, test } from 'vitest';
import { formatQueueStageLabel, getQueueJobStage } from './queue-stage.ts';

// Rows where both sides disagree show which one wins: a running job with the status "success"
// reads as complete even though its phase is still "saving".
test.each([
  [undefined, 'queued', 'Preparing · Waiting in queue'],
  [undefined, 'running', 'Generating · Generation in progress'],
  [undefined, 'blocked', 'Failed · Generation failed'],
  [undefined, 'cancelled', 'Cancelled'],
  [{ phase: ' Downloading ', label: 'Nearly there' }, 'running', 'Saving · Nearly there'],
  [{ phase: 'saving', detail: 'Two of four' }, 'running', 'Saving · Two of four'],
  [{ phase: 'generating', label: 'Generating' }, 'running', 'Generating'],
  [{ phase: 'preparing' }, 'running', 'Preparing · Preparing request'],
  [{ phase: 'submitting', provider: 'Fal' }, 'running', 'Generating · Submitting to Fal'],
  [{ providerState: 'Queued' }, 'running', 'Generating · Queued at Provider'],
  [{ providerState: 'running', provider: 'Fal' }, 'running', 'Generating · Fal is generating'],
  [{ status: 'error', detail: 'No credit' }, 'running', 'Failed · No credit'],
  [{ status: 'success', phase: 'saving' }, 'running', 'Complete · Result saved'],
  [{ errorMessage: 'Some variations failed' }, 'done', 'Complete · Some variations failed'],
] as const)('%o of a %s job reads "%s"', (live, job, label) => {
  expect(formatQueueStageLabel(live, job)).toBe(label);
});

// Compares the whole stage, because the label leaves out the tone.
test('a lost provider counts as recovering', () => {
  expect(getQueueJobStage({ providerState: 'recovering', provider: 'Kie' }, 'running')).toEqual({
    stage: 'Generating',
    substate: 'Reconnecting to Kie',
    tone: 'recovering',
  });
});
