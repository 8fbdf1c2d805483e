import type { GenerationJob, GenerationJobs } from '../../db/generation-jobs.ts';
import type { WorkflowAgentStates } from './workflow-agent-state.ts';

export type GenerationLedgerProjection = ReturnType<typeof createGenerationLedgerProjection>;

/**
 * Reports all generations with the user's own keys to the assistant's ledger, whoever started them.
 */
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

    /**
     * Adds generations that the ledger has missed, for example because they ended while it couldn't
     * be written.
     */
    reconcileWorkflowGenerationLedger(givenId: string, limit = 200) {
      const workflowId = givenId.trim();
      if (!workflowId) return states.getWorkflowAgentState('');
      const latest = jobs.listGenerationJobs({ workflowId, limit });
      const byAge = latest.sort((a, b) => (a.updatedAt < b.updatedAt ? -1 : 1));
      return states.recordGenerationLedgerEntry(workflowId, ...byAge);
    },
  };
}
