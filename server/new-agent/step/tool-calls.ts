import { parseTurnIntent } from '../../../shared/agent/agent-turn-intent.ts';
import { bindTurnIntentToToolInput } from '../../../shared/agent/bind-turn-intent.ts';
import {
  type AgentToolCall,
  type AgentToolResult,
  isFinishedRunStatus,
} from '../../../shared/agent/run.ts';
import { FRONTEND_EXECUTED_TOOLS } from '../../../shared/agent/tool-names.ts';
import { messageOf } from '../../../shared/failure.ts';
import type { SignInContext } from '../../services/providers/managed-provider-credentials.ts';
import type { ModelPart } from '../model-parts.ts';
import { liveRunOf } from '../runs/live-run.ts';
import { signInOf } from '../runs/run-owner.ts';
import type { AgentRunRecord } from '../store/run-record.ts';
import type { RunStore } from '../store/run-store.ts';
import type { createServerTools } from '../tools/server-tools.ts';
import { assertKnownNewAgentTool } from '../tools/tool-contract.ts';
import { REPAIR_REASON, repairBrokenCreateNodesInput } from './broken-tool-calls.ts';
import { managedModelErrorMessage } from './model-error-message.ts';
import type { ToolEvidence } from './tool-evidence.ts';

export type ToolCalls = ReturnType<typeof createToolCalls>;
type ToolCallOfModel = Extract<ModelPart, { type: 'tool-call' }>;

/** Runs a tool of the backend, and throws when that fails or the run is stopped. */
export type ExecuteServerTool = ReturnType<typeof createServerTools>;

/** Brings each call of the model to whoever carries it out: the backend at once, the window in its time. */
export function createToolCalls({
  runs,
  recordToolEvidence,
  executeServerNewAgentTool,
  heldSignIn,
}: {
  runs: RunStore;
  recordToolEvidence: ToolEvidence;
  executeServerNewAgentTool: ExecuteServerTool;
  heldSignIn(): SignInContext;
}) {
  function recordToolResult(run: AgentRunRecord, call: AgentToolCall, result: AgentToolResult) {
    const { toolCallId, toolName } = call;
    run.toolResults.set(toolCallId, result);
    runs.appendRunEvent(run, { type: 'tool_result', toolCallId, toolName, result });
    recordToolEvidence(run, call, result);
  }

  /** The call waits for the window, with what the person chose in so many words put in its place. */
  function park(run: AgentRunRecord, call: Omit<AgentToolCall, 'frontendExecuted'>) {
    const { capabilities } = run.canvasContext;
    const turnIntent = parseTurnIntent(run.message);
    const { toolName } = call;
    // Which model a node has by now, only the window knows: it puts the choices into a change itself.
    const input =
      toolName === 'updateNodes'
        ? call.input
        : bindTurnIntentToToolInput(toolName, call.input, turnIntent, capabilities);
    const parked = { ...call, input, frontendExecuted: true, turnIntent };
    runs.addPendingToolCall(run, parked);
    runs.appendRunEvent(run, { type: 'tool_call', ...parked });
  }

  async function execute(run: AgentRunRecord, call: AgentToolCall) {
    const { toolCallId, toolName } = call;
    runs.appendRunEvent(run, { type: 'tool_call', ...call });
    const { runId, workflowId, conversationId, userMessageOrder, modelOptions } = run;
    const { signal } = liveRunOf(run).end;
    const options = { ...modelOptions, ...signInOf(run, heldSignIn()), signal };
    const caller = { runId, workflowId, conversationId, userMessageOrder, modelOptions: options };
    const result = await executeServerNewAgentTool(caller, call).catch(
      (error): AgentToolResult => ({
        ok: false,
        toolCallId,
        toolName,
        error: managedModelErrorMessage(error),
      }),
    );
    if (!isFinishedRunStatus(run.status)) recordToolResult(run, call, result);
  }

  function refuse(run: AgentRunRecord, { toolCallId, toolName, input, error }: ToolCallOfModel) {
    const reason = messageOf(error) || 'Invalid tool call';
    const call = { toolCallId, toolName, input, frontendExecuted: false };
    runs.appendRunEvent(run, { type: 'tool_call', ...call, invalid: true, error: reason });
    recordToolResult(run, call, { ok: false, toolCallId, toolName, error: reason });
  }

  return {
    recordToolResult,

    /** Settles once the model's call is answered, or waits for the window. */
    async handleToolCall(run: AgentRunRecord, made: ToolCallOfModel) {
      const { toolCallId, toolName, input, invalid } = made;
      const call = { toolCallId, toolName, input };
      if (invalid) {
        const repaired =
          toolName === 'createNodes' ? repairBrokenCreateNodesInput(input) : undefined;
        if (!repaired) return refuse(run, made);
        const how = { repaired: true, repairReason: REPAIR_REASON };
        return park(run, { ...call, input: repaired, ...how });
      }
      assertKnownNewAgentTool(toolName);
      if (FRONTEND_EXECUTED_TOOLS.has(toolName)) return park(run, call);
      return execute(run, { ...call, frontendExecuted: false });
    },
  };
}
