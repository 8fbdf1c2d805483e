import {
  type AgentToolCall,
  type AgentToolResult,
  isFinishedRunStatus,
} from '../../../shared/agent/run.ts';
import { isUserRejectedResult } from '../../../shared/agent/tool-error-text.ts';
import { FRONTEND_EXECUTED_TOOLS } from '../../../shared/agent/tool-names.ts';
import type { ToolCalls } from '../step/tool-calls.ts';
import type { AgentRunRecord } from '../store/run-record.ts';
import type { RunStore } from '../store/run-store.ts';
import { needsContinuation } from './live-run.ts';
import type { RunConversation } from './run-conversation.ts';
import type { RunLoop } from './run-loop.ts';
import { describeFailedGenerations } from './run-outcome.ts';

/**
 * Receives the results of the tools that the window runs. Each result counts once, and the last
 * missing one continues the run.
 */
export function createToolResults({
  runs,
  conversation,
  toolCalls,
  loop,
}: {
  runs: RunStore;
  conversation: RunConversation;
  toolCalls: ToolCalls;
  loop: RunLoop;
}) {
  /**
   * Restores a call that was sent to the window but was not stored as pending when the process
   * ended.
   */
  function restorePendingCall(run: AgentRunRecord, toolCallId: string) {
    const told = run.events.findLast(
      (event) => event.type === 'tool_call' && event.toolCallId === toolCallId,
    ) as AgentToolCall | undefined;
    const isForWindow = told?.frontendExecuted || FRONTEND_EXECUTED_TOOLS.has(told?.toolName ?? '');
    if (!told || !isForWindow) return undefined;
    runs.addPendingToolCall(run, told);
    return told;
  }

  function moveOn(run: AgentRunRecord) {
    runs.updateRunStatus(run, 'running');
    loop.scheduleAgentContinuation(run);
  }

  return function submitNewAgentToolResult(
    runId: string,
    toolCallId: string,
    given: AgentToolResult,
  ) {
    const refuse = (error: string) => ({ ok: false as const, error });
    const run = runs.getRun(runId);
    if (!run) return refuse('Run not found');
    const accept = (more?: { duplicate: true }) => ({
      ok: true as const,
      status: run.status,
      ...more,
    });

    const known = run.toolResults.get(toolCallId) ?? toldResult(run, toolCallId);
    if (known) {
      run.toolResults.set(toolCallId, known);
      // An earlier process may have stored the result and ended before it continued the run.
      if (run.status === 'waiting_for_tool_results' && needsContinuation(run)) moveOn(run);
      return accept({ duplicate: true });
    }
    if (isFinishedRunStatus(run.status)) return refuse(`Run is ${run.status}`);
    const call = run.pendingToolCalls.get(toolCallId) ?? restorePendingCall(run, toolCallId);
    if (!call) return refuse('Run is not waiting for this tool result');

    const { toolName } = call;
    // Leave out the canvas's nodes, which nothing uses: they would be stored and sent with each
    // event.
    const { nodes: _, ...told } = given;
    const result = { ...told, toolCallId, toolName, ok: given.ok !== false };
    runs.resolvePendingToolCall(run, toolCallId, result);
    toolCalls.recordToolResult(run, call, result);
    conversation.keepToolResult(run, call, result);
    if (!needsContinuation(run)) return accept();
    if (isUserRejectedResult(result)) {
      const assistantText = [acceptRefusal(run, toolName), ...describeFailedGenerations(run)].join(
        ' ',
      );
      conversation.appendAssistantText(run, assistantText);
      loop.finishAgentRun(run, { assistantText });
      loop.scheduleAgentContinuation(run);
    } else moveOn(run);
    return accept();
  };
}

/** The assistant's answer to "Not now". They may have agreed to an earlier call of the same run. */
function acceptRefusal({ toolResults }: AgentRunRecord, toolName: string) {
  if (toolName !== 'queueNodes') return `Okay, I did not run ${toolName}.`;
  const hasRunBefore = [...toolResults.values()].some(
    (result) => result.toolName === toolName && result.ok,
  );
  return `Okay, nothing ${hasRunBefore ? 'more ' : ''}was generated.`;
}

const toldResult = ({ events }: AgentRunRecord, toolCallId: string) => {
  const told = events.findLast(
    (event) => event.type === 'tool_result' && event.toolCallId === toolCallId,
  );
  return told?.type === 'tool_result' ? told.result : undefined;
};
