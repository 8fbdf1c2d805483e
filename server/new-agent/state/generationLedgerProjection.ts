import type { GenerationJob, GenerationJobs } from '../../db/generation-jobs.ts';
import type { WorkflowAgentStates } from './workflow-agent-state.ts';

export type GenerationLedgerProjection = ReturnType<typeof createGenerationLedgerProjection>;

/** Lets the assistant know of every generation with the person's own keys, whoever ordered it. */
export function createGenerationLedgerProjection({
  jobs,
  states,
}: {
  jobs: Pick<GenerationJobs, 'listGenerationJobs'>;
  states: Pick<WorkflowAgentStates, 'getWorkflowAgentState' | 'recordGenerationLedgerEntry'>;
}) {
  return {
    projectGenerationJobToAgentLedger: (job: GenerationJob) =>
      states.recordGenerationLedgerEntry(job.workflowId, job),

    /** Tells what the ledger has missed, such as what ended while nobody could write it. */
    reconcileWorkflowGenerationLedger(givenId: string, limit = 200) {
      const workflowId = givenId.trim();
      if (!workflowId) return states.getWorkflowAgentState('');
      const latest = jobs.listGenerationJobs({ workflowId, limit });
      const byAge = latest.sort((a, b) => (a.updatedAt < b.updatedAt ? -1 : 1));
      return states.recordGenerationLedgerEntry(workflowId, ...byAge);
    },
  };
}
