/*
 * Takes each tool call of the model to one of three ends: refused at once with a failed result,
 * parked for the window, or executed here and recorded. Each path appends a `tool_call` event
 * first or together with the parking, and a result follows through `recordToolResult`, which is
 * also returned to callers for results that come from elsewhere. The run holds the shared state:
 * its events, its pending calls and its results by call id.
 */
import { parseTurnIntent } from '../../../shared/agent/agent-turn-intent.ts';
import { bindTurnIntentToToolInput } from '../../../shared/agent/bind-turn-intent.ts';
import {
  type AgentToolCall,
  type AgentToolResult,
  isFinishedRunStatus,
} from '../../../shared/agent/run.ts';
import { FRONTEND_EXECUTED_TOOLS } from '../../../shared/agent/tool-names.ts';
import { turnIntentForCall } from '../../../shared/agent/turn-intent-for-call.ts';
import { messageOf } from '../../../shared/failure.ts';
import type { SignInContext } from '../../services/providers/managed-account/account-service.ts';
import type { ModelPart } from '../model-parts.ts';
import { liveRunOf } from '../runs/live-run.ts';
import { signInOf } from '../runs/run-owner.ts';
import type { AgentRunRecord } from '../store/run-record.ts';
import type { RunStore } from '../store/run-store.ts';
import type { createServerTools } from '../tools/server-tools.ts';
import { assertKnownNewAgentTool } from '../tools/tool-contract.ts';
import { REPAIR_REASON, repairBrokenCreateNodesInput } from './broken-tool-calls.ts';
import { describeContext } from './call-context.ts';
import { managedModelErrorMessage } from './model-error-message.ts';
import type { ToolEvidence } from './tool-evidence.ts';

/**
 * `prepareStep` appends this event before the model is asked, so calls in the first answer get
 * step 1 and calls in the second get step 2.
 */
const countSteps = ({ events }: AgentRunRecord) =>
  events.filter(({ type }) => type === 'model_request_started').length;

export type ToolCalls = ReturnType<typeof createToolCalls>;
export type ToolCallOfModel = Extract<ModelPart, { type: 'tool-call' }>;

/** Runs one of the backend's tools. Throws when it fails or the run is stopped. */
export type ExecuteServerTool = ReturnType<typeof createServerTools>;

/**
 * Handles the model's tool calls: the backend's tools run at once, the others wait for the window.
 */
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
  // Keeps the result under its call id, then appends the event, then updates the evidence, which
  // ends by saving the run. A second result for the same id replaces the first in the map but adds
  // another event.
  function recordToolResult(run: AgentRunRecord, call: AgentToolCall, result: AgentToolResult) {
    const { toolCallId, toolName } = call;
    run.toolResults.set(toolCallId, result);
    runs.appendRunEvent(run, { type: 'tool_result', toolCallId, toolName, result });
    recordToolEvidence(run, call, result);
  }

  /** Stores a call for the window, with what the message says about settings and generating. */
  function storeForWindow(run: AgentRunRecord, call: Omit<AgentToolCall, 'frontendExecuted'>) {
    const { capabilities } = run.canvasContext;
    const { toolName } = call;
    // Read before this call's own event is appended below, so a call is not among its own
    // predecessors. Refused calls and backend calls are included, since they leave `tool_call`
    // events too.
    const earlierCalls = run.events.filter((event) => event.type === 'tool_call');
    const turnIntent = turnIntentForCall(parseTurnIntent(run.message), call, earlierCalls);
    // The window itself applies these settings to changed nodes, since only it knows their current
    // models.
    const input =
      toolName === 'updateNodes'
        ? call.input
        : bindTurnIntentToToolInput(toolName, call.input, turnIntent, capabilities);
    // Later fields win: the bound input replaces the model's, and whatever `describeContext`
    // returns comes last. That function is given the call as the model made it, not the bound one.
    const parked = {
      ...call,
      input,
      frontendExecuted: true,
      step: countSteps(run),
      turnIntent,
      ...describeContext(run, call),
    };
    // The call is made pending before its event is appended, so whoever acts on the event can
    // already find the call.
    runs.addPendingToolCall(run, parked);
    runs.appendRunEvent(run, { type: 'tool_call', ...parked });
  }

  async function executeAndRecordServerTool(run: AgentRunRecord, call: AgentToolCall) {
    const { toolCallId, toolName } = call;
    runs.appendRunEvent(run, { type: 'tool_call', ...call });
    const { runId, workflowId, conversationId, userMessageOrder, modelOptions } = run;
    const { signal } = liveRunOf(run).abortController;
    // The sign-in and the signal come after the stored model options and override fields of the
    // same name. The sign-in is fetched for each call, so a long run uses the latest one held.
    const options = { ...modelOptions, ...signInOf(run, heldSignIn()), signal };
    const caller = { runId, workflowId, conversationId, userMessageOrder, modelOptions: options };
    // A rejected tool becomes a failed result instead of an error. `handleToolCall` then still
    // resolves, and the step goes on with its next call rather than failing the run.
    const result = await executeServerNewAgentTool(caller, call).catch(
      (error): AgentToolResult => ({
        ok: false,
        toolCallId,
        toolName,
        error: managedModelErrorMessage(error),
      }),
    );
    // The run may have finished while the tool was working. Its result is then dropped, and the
    // `tool_call` event stays without a matching `tool_result`.
    if (!isFinishedRunStatus(run.status)) recordToolResult(run, call, result);
  }

  // Records the call and its failure as a pair, so that the refused call has a result like any
  // other. If the error gives no message, the reason is "Invalid tool call".
  function refuse(run: AgentRunRecord, { toolCallId, toolName, input, error }: ToolCallOfModel) {
    const reason = messageOf(error) || 'Invalid tool call';
    const call = { toolCallId, toolName, input, frontendExecuted: false, step: countSteps(run) };
    runs.appendRunEvent(run, { type: 'tool_call', ...call, invalid: true, error: reason });
    recordToolResult(run, call, { ok: false, toolCallId, toolName, error: reason });
  }

  return {
    recordToolResult,

    /** Resolves when the call has a result, or is stored for the window. */
    async handleToolCall(run: AgentRunRecord, made: ToolCallOfModel) {
      const { toolCallId, toolName, input, invalid } = made;
      const call = { toolCallId, toolName, input };
      if (invalid) {
        // Only `createNodes` has a repair. If it finds nothing to mend, the call is refused like
        // other invalid ones; if it succeeds, the call goes to the window marked with `repaired`
        // and the reason.
        const repaired =
          toolName === 'createNodes' ? repairBrokenCreateNodesInput(input) : undefined;
        if (!repaired) return refuse(run, made);
        const how = { repaired: true, repairReason: REPAIR_REASON };
        return storeForWindow(run, { ...call, input: repaired, ...how });
      }
      // Whatever is not in `FRONTEND_EXECUTED_TOOLS` goes to the backend's executor, so the name
      // has to be checked before that choice.
      assertKnownNewAgentTool(toolName);
      if (FRONTEND_EXECUTED_TOOLS.has(toolName)) return storeForWindow(run, call);
      return executeAndRecordServerTool(run, { ...call, frontendExecuted: false });
    },
  };
}
