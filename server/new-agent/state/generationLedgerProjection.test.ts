/*
 * Runs the generation tracker, the ledger projection and the take reviews together on a real
 * database in a temporary folder. Generations go through the tracker first, then one is saved
 * behind its back, so that only reconciling can bring it into the ledger.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { openDatabase } from '../../db/database.ts';
import { createGenerationJobs } from '../../db/generation-jobs.ts';
import { createGenerationTracker } from '../../services/generationTracker.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { openAgentStores } from '../store/agent-stores.ts';
import { makeAutomaticTakeReview } from '../tools/take-review.ts';
import { createAutomaticTakeReview } from './automatic-take-review.ts';
import { createGenerationLedgerProjection } from './generationLedgerProjection.ts';

test('the assistant hears of each generation, also of those it missed, and of results to look at', () => {
  const library = temporaryFolder('ledger-projection');
  const database = openDatabase(library);
  // Registered at once, so the database is also closed when an assertion fails.
  onTestFinished(() => database.getDb().close());
  const jobs = createGenerationJobs(database);
  const { states, bus } = openAgentStores(library, {});
  const ledger = createGenerationLedgerProjection({ jobs, states });
  // The two callbacks are the connection under test: saved jobs go to the ledger, completed ones
  // to the reviews.
  const tracker = createGenerationTracker({
    jobs,
    onJobSaved: ledger.projectGenerationJobToAgentLedger,
    onCompleted: createAutomaticTakeReview(states, makeAutomaticTakeReview),
  });

  const report = { workflowId: 'boat', prompt: 'Rain', model: 'some-model' };
  // Both generations are for the same node but have no queue run, so each gets its own run and the
  // second doesn't replace the first in the ledger.
  tracker.startGeneration('n', { ...report, generationJobId: 'old' });
  tracker.startGeneration('n', { ...report, generationJobId: 'new' });
  for (const generationJobId of ['old', 'new']) {
    const resultUrls = [`/library/images/${generationJobId}.png`];
    tracker.completeGeneration('n', { workflowId: 'boat', generationJobId, resultUrls });
  }
  const { queueLedger, takeReviews } = states.getWorkflowAgentState('boat');
  expect(queueLedger.jobs).toMatchObject([
    { jobId: 'old', status: 'done' },
    { jobId: 'new', status: 'done' },
  ]);
  // Both results are in the ledger, but only the one of the later generation is left to review.
  expect(takeReviews).toMatchObject([
    {
      nodeId: 'n',
      resultUrl: '/library/images/new.png',
      prompt: 'Rain',
      modelId: 'some-model',
      verdict: 'needs_human_review',
    },
  ]);

  // Saved directly, so the tracker's callback doesn't run and the ledger doesn't know the job yet.
  jobs.saveGenerationJob({ jobId: 'missed', workflowId: 'boat', nodeId: 'm', status: 'failed' });
  const heard = vi.fn();
  bus.subscribeToQueueChanges('boat', heard);
  // The spaces show that the id is trimmed before use.
  const found = ledger.reconcileWorkflowGenerationLedger(' boat ');
  expect(found.queueLedger.jobs.at(-1)).toMatchObject({ jobId: 'missed', status: 'failed' });
  // The second call finds no news, so it returns the same state and the subscriber isn't told
  // again.
  expect(ledger.reconcileWorkflowGenerationLedger('boat')).toEqual(found);
  expect(heard).toHaveBeenCalledOnce();
  expect(ledger.reconcileWorkflowGenerationLedger(' ').queueLedger.jobs).toEqual([]);
});
