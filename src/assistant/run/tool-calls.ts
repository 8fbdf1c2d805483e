import type { AgentToolCall } from '../../../shared/agent/run.ts';
import { findCard } from '../trace/tool-cards.ts';
import { mayNeedApproval } from './approval.ts';
import type { FollowedRun } from './state.ts';
import { createToolCallRunner, type ToolCallParts } from './tool-call-runner.ts';
import { createToolCallView } from './tool-call-view.ts';

export type ToolCalls = ReturnType<typeof createToolCalls>;

/** Handles the assistant's tool calls, with the person's permission where it is needed. */
export function createToolCalls(parts: ToolCallParts) {
  const { getState } = parts.store;
  const view = createToolCallView(parts);
  const runner = createToolCallRunner(parts, view);
  /** The calls of the followed run that were handled. Empty for the next run. */
  let dispatched = new Set<string>();

  /** The followed run, if the call is one of its own. An old answer must not affect a newer run. */
  function runOf({ toolCallId }: AgentToolCall): FollowedRun | undefined {
    const { run, toolCards } = getState();
    return run && findCard(toolCards, toolCallId, run.runId) && run;
  }

  /** Runs a call, either at once or after the person has allowed it. */
  async function runCanvasToolCall(toolCall: AgentToolCall) {
    const run = runOf(toolCall);
    if (!run) return;
    view.showCard(toolCall, run, { status: 'running', approvalReason: undefined });
    view.showLine(toolCall, run, 'running');
    await runner.runCall(toolCall, run);
  }

  return {
    /** Handles a call that a run has announced. */
    handle(toolCall: AgentToolCall) {
      const { run } = getState();
      if (!run || dispatched.has(toolCall.toolCallId)) return;
      dispatched.add(toolCall.toolCallId);
      if (runner.isAnswered(toolCall, run)) return;
      if (!toolCall.frontendExecuted) {
        if (toolCall.invalid) runner.noteRefusal(toolCall, run);
        return view.showCard(toolCall, run, { status: 'running' });
      }
      view.showCard(toolCall, run, { status: 'pending' });
      if (mayNeedApproval(toolCall)) void runner.askOrRun(toolCall, run);
      else void runCanvasToolCall(toolCall);
    },

    runCanvasToolCall,

    async rejectToolCall(toolCall: AgentToolCall) {
      const run = runOf(toolCall);
      if (run) await runner.reject(toolCall, run);
    },

    /** Prepares for the next run. Calls in `answered` are ignored if it announces them again. */
    forget(answered: Iterable<string> = []) {
      dispatched = new Set(answered);
    },
  };
}
