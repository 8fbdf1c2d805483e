/*
 * Writes the state of tool calls into the assistant's store, as cards and as lines in the list of
 * tasks. A card has to be shown before its line, because the line is worded from the stored card
 * and is left out when there is none. Showing a result does both in that order. Cards are found by
 * call and run, lines by the call alone.
 */
import {
  friendlyToolProgress,
  isHiddenAgentToolCall,
} from '../../../shared/agent/agent-tool-presentation.ts';
import type { AgentCanvasContext } from '../../../shared/agent/canvas-context.ts';
import type { AgentToolCall, AgentToolResult } from '../../../shared/agent/run.ts';
import { isUserRejectedResult } from '../../../shared/agent/tool-error-text.ts';
import { type ProgressTask, upsertProgressTask } from '../trace/progress.ts';
import {
  changesNodes,
  findCard,
  labelsForToolCall,
  refreshApprovalCardLabels,
  type ToolCard,
  upsertToolCard,
} from '../trace/tool-cards.ts';
import type { CanvasAccess } from './environment.ts';
import type { AssistantStore, FollowedRun } from './state.ts';

export interface ToolCallViewParts {
  store: AssistantStore;
  canvasAccess: CanvasAccess;
  /**
   * The last description of the canvas that was sent to the assistant. `refresh` renews it after a
   * change.
   */
  context: { current(): AgentCanvasContext | undefined; refresh(): Promise<unknown> };
}

export type ToolCallView = ReturnType<typeof createToolCallView>;

/** Shows tool calls in the conversation: as cards, and as lines in the list of steps. */
export function createToolCallView({ store, canvasAccess, context }: ToolCallViewParts) {
  const { getState, setState, isFollowed } = store;

  /**
   * Shows the state of a call. When its run is no longer followed, the result doesn't belong in the open
   * conversation.
   */
  function showCard(toolCall: AgentToolCall, run: FollowedRun, change: Partial<ToolCard>) {
    const { runId } = run;
    const existing = findCard(getState().toolCards, toolCall.toolCallId, runId);
    // Only a new card needs a followed run. One that is already in the conversation still gets its
    // outcome after the run was stopped.
    if (!existing && !isFollowed(run)) return;
    // A card keeps its place through all its states. Taking a number moves the store's counter on,
    // so that happens only for a new card.
    const order = existing?.order ?? store.takeOrder();
    setState(({ toolCards }) => {
      const nodeLabels = labelsForToolCall(context.current(), toolCards, toolCall, change.result);
      // The change comes last, so its status replaces the pending one that a card has by default.
      const card = { toolCall, runId, status: 'pending' as const, order, nodeLabels, ...change };
      const changed = upsertToolCard(toolCards, card);
      return {
        toolCards: changesNodes(toolCall)
          ? refreshApprovalCardLabels(changed, nodeLabels)
          : changed,
      };
    });
  }

  function showLine(
    toolCall: AgentToolCall,
    run: FollowedRun,
    status: ProgressTask['status'],
    text?: string,
  ) {
    const card = findCard(getState().toolCards, toolCall.toolCallId, run.runId);
    const id = `tool:${toolCall.toolCallId}`;
    // Sending a message replaces the list of tasks. A late result of an earlier run may therefore
    // update a line that is still there, but doesn't add one to the new turn.
    const isOfTurn = isFollowed(run) || getState().tasks.some((task) => task.id === id);
    if (!card || !isOfTurn || isHiddenAgentToolCall(toolCall)) return;
    // Only the wording treats a waiting call as an approval. The task itself keeps the pending
    // status.
    const shownStatus = status === 'pending' ? 'approval' : status;
    const task = {
      id,
      text:
        text ??
        friendlyToolProgress(withAllTargets(card), shownStatus, card.nodeLabels, card.result),
      status,
    };
    setState(({ tasks }) => ({ tasks: upsertProgressTask(tasks, task) }));
  }

  /** Counts the inputs that are generated too, as the question to the person does. */
  function withAllTargets({ toolCall, runId = '', asked, result }: ToolCard): AgentToolCall {
    // Once there is a result, the call is worded as it was made. Before that, a copy for the
    // wording names all concerned nodes: with sea and boat found, its targets are those two. The
    // stored call stays as it is.
    if (toolCall.toolName !== 'queueNodes' || result) return toolCall;
    const { nodes } = canvasAccess.findConcernedNodes(toolCall, runId, asked);
    // With no nodes found, the original input is the better source than an empty list of targets.
    if (nodes.length === 0) return toolCall;
    return { ...toolCall, input: { targets: nodes.map(({ id }) => id) } };
  }

  function showResult(toolCall: AgentToolCall, run: FollowedRun, result: AgentToolResult) {
    if (isUserRejectedResult(result)) {
      // A rejection arrives as a failed result with an error text, but it was the person's choice.
      // The card is therefore completed, with the error and the reason for asking explicitly
      // emptied.
      const settled = { error: undefined, approvalReason: undefined };
      showCard(toolCall, run, { status: 'completed', result, ...settled });
      return showLine(toolCall, run, 'skipped', 'Canvas change skipped');
    }
    // A skipped call is no failure even when it isn't ok: its card is completed and its line
    // skipped. A result that is neither ok nor skipped gives an error in both.
    const status = result.ok || result.skipped ? 'completed' : 'error';
    showCard(toolCall, run, { status, result, error: result.error });
    showLine(toolCall, run, result.skipped ? 'skipped' : status);
  }

  return { showCard, showLine, showResult };
}
