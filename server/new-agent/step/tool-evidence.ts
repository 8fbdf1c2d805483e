/*
 * Folds each tool result into the stored state of the run's workflow, which therefore outlasts the
 * single run. `recordToolEvidence` reads the state, lets `learn` compute new evidence without
 * changing the old, saves it, adds queued nodes to the ledger and finally saves the run with the
 * new state. `edgesAfter` works out which connections remain.
 */
import type { NodeRef } from '../../../shared/agent/node-schema.ts';
import type { AgentToolCall, AgentToolResult } from '../../../shared/agent/run.ts';
import { isUserRejectedResult } from '../../../shared/agent/tool-error-text.ts';
import { fieldsOf, listOf } from '../../../shared/fields.ts';
import { observeAgentSpan } from '../../../shared/product-analytics.ts';
import { telemetryIdsOf } from '../runs/run-telemetry.ts';
import type { WorkflowAgentStates } from '../state/workflow-agent-state.ts';
import type { AgentEvidence } from '../state/workflow-agent-state-types.ts';
import type { AgentRunRecord } from '../store/run-record.ts';
import type { RunStore } from '../store/run-store.ts';
import { summarizeToolResult } from './tool-summary.ts';

/**
 * Limits the failures and the summaries separately. With ten summaries kept, an eleventh pushes
 * out the oldest.
 */
const REMEMBERED_RESULTS = 10;

export type ToolEvidence = ReturnType<typeof createToolEvidence>;

/** Adds the result of each tool to the assistant's knowledge of the canvas. */
export function createToolEvidence({
  runs,
  states,
}: {
  runs: Pick<RunStore, 'saveRunRecord'>;
  states: Pick<
    WorkflowAgentStates,
    'getWorkflowAgentState' | 'saveWorkflowAgentState' | 'recordQueueLedgerEntry'
  >;
}) {
  return function recordToolEvidence(
    run: AgentRunRecord,
    call: AgentToolCall,
    result: AgentToolResult,
  ) {
    const { runId, workflowId } = run;
    const { toolCallId, toolName, input } = call;
    const span = { name: toolName, input, output: result, isError: !result.ok, spanId: toolCallId };
    // Not awaited, so telemetry does not delay the recording.
    void observeAgentSpan({ ...telemetryIdsOf(run), ...span });

    const state = states.getWorkflowAgentState(workflowId);
    const newSkills = [...(result.loadedSkillIds ?? []), result.loadedSkill?.id ?? ''];
    run.workflowAgentState = states.saveWorkflowAgentState({
      ...state,
      loadedSkillIds: [...state.loadedSkillIds, ...newSkills],
      evidence: learn(state.evidence, call, result),
    });
    const { queueRunId, queuedNodeIds = [], skippedNodeIds } = result;
    // This must come after the save above: `state` was read earlier and still carries the old
    // ledger, so saving it later would write that back. The returned state replaces the one just
    // put on the run.
    if (toolName === 'queueNodes' && result.ok && queuedNodeIds.length) {
      run.workflowAgentState = states.recordQueueLedgerEntry(workflowId, {
        runId: queueRunId,
        queuedNodeIds,
        skippedNodeIds,
        sourceRunId: runId,
        sourceToolCallId: toolCallId,
        origin: 'agent',
      });
    }
    // Comes last so that the saved run holds the state with both the evidence and the ledger
    // entry.
    runs.saveRunRecord(run);
  };
}

function learn(known: AgentEvidence, call: AgentToolCall, result: AgentToolResult): AgentEvidence {
  const { toolCallId, toolName } = call;
  const { ok, error } = result;
  const createdAt = new Date().toISOString();
  // Maps each `clientRef` to the id of its new node, as in `still` to `frame`. A result that
  // created nothing yields an empty map, and `latestCreatedNodeIds` below then keeps its earlier
  // value.
  const created = ok && toolName === 'createNodes' ? (result.createdNodeIds ?? {}) : {};
  const createdIds = Object.values(created);
  // These are appended to the known ones without comparing, so a node queued twice is listed twice
  // here.
  const queued = ok && toolName === 'queueNodes' ? (result.queuedNodeIds ?? []) : [];
  // Built for every result but kept only if the tool failed for another reason than the user's
  // rejection.
  const failure = { toolCallId, toolName, error: error || 'Tool failed', createdAt };
  const summary = summarizeToolResult(call, result);
  return {
    ...known,
    createdNodeIds: { ...known.createdNodeIds, ...created },
    latestCreatedNodeIds: createdIds.length ? createdIds : known.latestCreatedNodeIds,
    queuedNodeIds: [...known.queuedNodeIds, ...queued],
    graphEdges: ok ? edgesAfter(known, call, result) : known.graphEdges,
    failedTools: [
      ...known.failedTools,
      ...(ok || isUserRejectedResult(result) ? [] : [failure]),
    ].slice(-REMEMBERED_RESULTS),
    latestToolSummaries: [
      ...known.latestToolSummaries,
      { toolCallId, toolName, ok, summary, error, createdAt },
    ].slice(-REMEMBERED_RESULTS),
  };
}

/** The connections that the assistant has made and that still exist. */
function edgesAfter(
  { graphEdges, createdNodeIds }: AgentEvidence,
  { toolName, input }: AgentToolCall,
  { appliedOperations = [] }: AgentToolResult,
) {
  // An explicit `nodeId` wins. A `clientRef` is looked up among the nodes known before this
  // result; one that is unknown gives undefined, which equals no stored id, so no connection is
  // removed for it.
  const idOf = ({ nodeId, clientRef = '' }: NodeRef) => nodeId ?? createdNodeIds[clientRef];
  // Taken from the applied operations of any tool, not just `connectNodes`, since other tools can
  // report connections as well.
  const made = appliedOperations.flatMap(({ connections = [] }) => connections);
  const { connections } = fieldsOf(input);
  const parted = toolName === 'disconnectNodes' ? listOf<Link>(connections) : [];
  // Relies on what was applied, not on what the model asked for, so a node that was not deleted
  // keeps its connections.
  const deleted = new Set(
    toolName === 'deleteNodes' ? appliedOperations.flatMap(({ nodeIds = [] }) => nodeIds) : [],
  );
  // A deleted node at either end removes a connection, but a disconnection needs both ends to
  // match. Parting `frame` from `clip` leaves `style` to `clip` alone.
  return [...graphEdges, ...made].filter(
    ({ sourceId, targetId }) =>
      !deleted.has(sourceId) &&
      !deleted.has(targetId) &&
      !parted.some(({ source, target }) => idOf(source) === sourceId && idOf(target) === targetId),
  );
}

interface Link {
  source: NodeRef;
  target: NodeRef;
}
