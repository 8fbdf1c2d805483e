import type { AgentToolCall, AgentToolResult } from '../../../shared/agent/run.ts';
import { isUserRejectedResult, USER_REJECTED } from '../../../shared/agent/tool-error-text.ts';
import { messageOf } from '../../../shared/failure.ts';
import { fieldsOf } from '../../../shared/fields.ts';
import { pause } from '../../../shared/pause.ts';
import { changesNodes, findCard } from '../trace/tool-cards.ts';
import type { AgentRoutes } from './agent-routes.ts';
import { getToolApprovalReason } from './approval.ts';
import { createQuestionStore } from './question-store.ts';
import type { FollowedRun } from './state.ts';
import type { AssistantStorage } from './stored-list.ts';
import type { ToolCallView, ToolCallViewParts } from './tool-call-view.ts';
import { createToolResultStore } from './tool-result-store.ts';

const PAUSE_BEFORE_SAVING_AGAIN_MS = 250;
const PAUSE_BEFORE_ANSWERING_AGAIN_MS = 5000;
const NOT_SAVED = 'The canvas changed, but it could not be saved. Try again.';

const NOT_CONTINUED = "Morly updated the canvas but couldn't continue the run. Try again.";
const NOT_SKIPPED = "Morly couldn't continue after skipping the change. Try again.";

export interface ToolCallParts extends ToolCallViewParts {
  routes: AgentRoutes;
  storage: AssistantStorage;
}

const keyOf = ({ toolCallId }: AgentToolCall, { runId }: FollowedRun) => `${runId} ${toolCallId}`;

/** Runs tool calls on the canvas, one after the other and each only once, and answers their runs. */
export function createToolCallRunner(
  { store, routes, canvasAccess, storage, context }: ToolCallParts,
  view: ToolCallView,
) {
  const { getState, setState, isFollowed } = store;
  const done = createToolResultStore(storage);
  const questions = createQuestionStore(storage);
  let lastExecution: Promise<unknown> = Promise.resolve();

  const isOpen = ({ target }: FollowedRun) =>
    canvasAccess.openProject()?.openings === target.openings;

  /** Saves again after a pause, since a full disk or a busy library may recover. */
  const saveChange = () =>
    canvasAccess.saveChange().catch(async () => {
      await pause(PAUSE_BEFORE_SAVING_AGAIN_MS);
      return canvasAccess.saveChange();
    });

  /** Runs a call after the earlier ones, and answers its run. */
  async function runCall(toolCall: AgentToolCall, run: FollowedRun) {
    const execution = lastExecution.then(() => execute(toolCall, run));
    lastExecution = execution.catch(() => {});
    await execution;
  }

  async function execute(toolCall: AgentToolCall, run: FollowedRun) {
    const { toolCallId, toolName } = toolCall;
    const key = keyOf(toolCall, run);
    if (done.isAnswered(key)) return;
    const known = done.find(key);
    // The run was stopped, or another project was opened.
    if (!known && !(isFollowed(run) && isOpen(run))) return;
    const origin = { ...run, asked: questions.find(key) };
    // Without the canvas's nodes: nobody needs them, and each result would keep an old canvas in memory.
    const { nodes: _, ...result }: AgentToolResult =
      known ??
      (await canvasAccess.executeToolCall(toolCall, origin).catch((error) => ({
        ok: false,
        toolCallId,
        toolName,
        error: messageOf(error) || 'Tool execution failed',
      })));
    done.note(key, result);

    if (result.ok && toolName !== 'readImageNodes') {
      try {
        await saveChange();
        done.keep();
      } catch (failure) {
        console.error('[Agent Tool] Failed to save canvas change:', failure);
        const error = messageOf(failure) || 'Canvas tool completed locally but could not be saved.';
        view.showCard(toolCall, run, { status: 'error', result, error });
        view.showLine(toolCall, run, 'error', 'Canvas change could not be saved');
        if (!isFollowed(run)) return;
        setState({ error: NOT_SAVED });
        return answerLater(toolCall, run, NOT_SAVED);
      }
    }
    if (result.ok && changesNodes(toolCall)) await context.refresh();
    view.showResult(toolCall, run, result);
    await answer(toolCall, run, result);
  }

  /** The question that the person has to answer before the call runs; undefined when it just runs. */
  function findQuestion(toolCall: AgentToolCall, run: FollowedRun) {
    const key = keyOf(toolCall, run);
    if (done.find(key) || !isOpen(run)) return undefined;
    const review = canvasAccess.reviewCall(toolCall, run.runId);
    const approvalReason = getToolApprovalReason(toolCall, run.toolPermissionMode, review);
    // Asked in an earlier window: it is still about the nodes as they were then.
    const earlier = questions.find(key);
    if (!earlier && (!review.hasEffect || !approvalReason)) return undefined;
    const asked = earlier ?? review.asked;
    questions.note(key, asked);
    return { asked, approvalReason };
  }

  async function answer(toolCall: AgentToolCall, run: FollowedRun, result: AgentToolResult) {
    if (!isFollowed(run)) return;
    const key = keyOf(toolCall, run);
    const [what, error] = isUserRejectedResult(result)
      ? ['record skipped canvas change', NOT_SKIPPED]
      : ['continue after canvas change', NOT_CONTINUED];
    try {
      await routes.postToolResult(run.runId, toolCall.toolCallId, result);
      done.noteAnswer(key);
      questions.forget(key);
    } catch (failure) {
      console.error(`[Agent Tool] Failed to ${what}:`, failure);
      if (!isFollowed(run)) return;
      setState({ error });
      // The backend has rejected the result, and would do so again.
      const { statusCode = 500 } = fieldsOf(failure) as { statusCode?: number };
      if (statusCode >= 500) answerLater(toolCall, run, error);
    }
  }

  /**
   * Tries again later. The run waits for the result, even if the disk is full or the backend is gone for
   * a while.
   */
  function answerLater(toolCall: AgentToolCall, run: FollowedRun, error: string) {
    setTimeout(() => {
      if (!isFollowed(run)) return;
      if (getState().error === error) setState({ error: undefined });
      void runCall(toolCall, run);
    }, PAUSE_BEFORE_ANSWERING_AGAIN_MS);
  }

  return {
    runCall,
    isAnswered: (toolCall: AgentToolCall, run: FollowedRun) =>
      done.isAnswered(keyOf(toolCall, run)),
    /**
     * Runs a call, or asks the person first. That waits for the earlier calls: the question may be about
     * nodes that they create, and nobody is asked about a call that would be refused.
     */
    async askOrRun(toolCall: AgentToolCall, run: FollowedRun) {
      const turn = lastExecution.then(async () => {
        const card = findCard(getState().toolCards, toolCall.toolCallId, run.runId);
        if (card?.status !== 'pending') return;
        const question = findQuestion(toolCall, run);
        if (question) {
          view.showCard(toolCall, run, { status: 'approval', ...question });
          return view.showLine(toolCall, run, 'pending');
        }
        view.showCard(toolCall, run, { status: 'running' });
        view.showLine(toolCall, run, 'running');
        await execute(toolCall, run);
      });
      lastExecution = turn.catch(() => {});
      await turn;
    },

    /** Notes that the backend has refused a call. Later ones may rest on it. */
    noteRefusal(toolCall: AgentToolCall, run: FollowedRun) {
      const { toolCallId, toolName, error } = toolCall;
      const result = { ok: false, toolCallId, toolName, error };
      lastExecution = lastExecution.then(() => {
        if (isOpen(run)) canvasAccess.recallToolCall(toolCall, run.runId, result);
      });
    },

    /** Answers the run that the person doesn't allow the call. */
    async reject(toolCall: AgentToolCall, run: FollowedRun) {
      const { toolCallId, toolName } = toolCall;
      const result = { ok: false, toolCallId, toolName, error: USER_REJECTED };
      // The answer outlasts the window, or a backend that is away would have the question come again.
      done.noteAndKeep(keyOf(toolCall, run), result);
      view.showResult(toolCall, run, result);
      await answer(toolCall, run, result);
    },
  };
}
