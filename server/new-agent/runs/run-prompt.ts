/*
 * Rebuilds a run's system prompt from the current workflow state, the project's documents and the
 * skills read so far, and then saves the run. The skills are taken from the run's own events, so
 * they need no separate record.
 */
import { readWorkflowDocsForAgent } from '../../services/library/workflow-docs.ts';
import { buildNewAgentSystemPrompt } from '../prompt/system-prompt.ts';
import type { WorkflowAgentStates } from '../state/workflow-agent-state.ts';
import type { AgentRunRecord } from '../store/run-record.ts';
import type { RunStore } from '../store/run-store.ts';

/** Updates the run's system prompt before each step. */
export function createRunPrompt({
  runs,
  states,
  libraryDir,
}: {
  runs: RunStore;
  states: WorkflowAgentStates;
  libraryDir: string;
}) {
  return function refreshRunSystemPrompt(run: AgentRunRecord) {
    const { workflowId, message, canvasContext, modelOptions } = run;
    // This has to come before the prompt is built, which reads the new state from the run.
    run.workflowAgentState = {
      ...states.getWorkflowAgentState(workflowId),
      turnSkillIds: skillsReadIn(run),
    };
    run.systemPrompt = buildNewAgentSystemPrompt({
      message,
      canvasContext,
      workflowAgentState: run.workflowAgentState,
      projectDocs: readWorkflowDocsForAgent(libraryDir, workflowId),
      toolPermissionMode: modelOptions.toolPermissionMode,
    });
    runs.saveRunRecord(run);
  };
}

function skillsReadIn({ events }: AgentRunRecord) {
  const read = events.flatMap((event) => {
    if (event.type !== 'tool_result' || event.toolName !== 'loadSkill') return [];
    const { ok, loadedSkillIds, loadedSkill } = event.result;
    // A result may name several skills or a single one; flatMap flattens both, and an empty list
    // adds nothing.
    return ok ? (loadedSkillIds ?? loadedSkill?.id ?? []) : [];
  });
  // A skill that was loaded twice is listed once, at its first place.
  return [...new Set(read)];
}
