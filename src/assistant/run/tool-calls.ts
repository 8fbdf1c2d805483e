import {
  friendlyToolProgress,
  isHiddenAgentToolCall,
} from '../../../shared/agent/agent-tool-presentation.ts';
import type { AgentCanvasContext } from '../../../shared/agent/canvas-context.ts';
import type { AgentToolCall, AgentToolResult } from '../../../shared/agent/run.ts';
import { isUserRejectedResult } from '../../../shared/agent/tool-error-text.ts';
import { messageOf } from '../../../shared/failure.ts';
import { fieldsOf } from '../../../shared/fields.ts';
import { type ProgressTask, upsertProgressTask } from '../trace/progress.ts';
import {
  changesNodes,
  findCard,
  labelsForToolCall,
  refreshApprovalCardLabels,
  type ToolCard,
  upsertToolCard,
} from '../trace/tool-cards.ts';
import type { AgentRoutes } from './agent-routes.ts';
import type { CanvasAccess } from './environment.ts';
import { createQuestionStore } from './question-store.ts';
import type { AssistantStore, FollowedRun } from './state.ts';
import type { AssistantStorage } from './stored-list.ts';
import { createToolResultStore } from './tool-result-store.ts';

const PAUSE_BEFORE_SAVING_AGAIN_MS = 250;
const PAUSE_BEFORE_ANSWERING_AGAIN_MS = 5000;
const NOT_SAVED = 'The canvas changed, but it could not be saved. Try again.';

const NOT_CONTINUED = "Morly updated the canvas but couldn't continue the run. Try again.";
const NOT_SKIPPED = "Morly couldn't continue after skipping the change. Try again.";

export type ToolCalls = ReturnType<typeof createToolCalls>;

interface ToolCallParts {
  store: AssistantStore;
  routes: AgentRoutes;
  canvasAccess: CanvasAccess;
  storage: AssistantStorage;
  /**
   * The last description of the canvas that was sent to the assistant. `refresh` renews it after a
   * change.
   */
  context: { current(): AgentCanvasContext | undefined; refresh(): Promise<unknown> };
}

/**
 * Runs the assistant's tool calls on the canvas: one after the other, each only once, and with the
 * person's permission where it is needed.
 */
export function createToolCalls({ store, routes, canvasAccess, storage, context }: ToolCallParts) {
  const { getState, setState } = store;
  /** The calls of the followed run that were handled. Empty for the next run. */
  let dispatched = new Set<string>();
  const done = createToolResultStore(storage);
  const questions = createQuestionStore(storage);
  let lastExecution: Promise<unknown> = Promise.resolve();

  const isFollowed = ({ runId }: FollowedRun) => getState().run?.runId === runId;
  const isOpen = ({ target }: FollowedRun) =>
    canvasAccess.openProject()?.openings === target.openings;

  /** Saves again after a pause, since a full disk or a busy library may recover. */
  const saveChange = () =>
    canvasAccess.saveChange().catch(async () => {
      await new Promise((done) => setTimeout(done, PAUSE_BEFORE_SAVING_AGAIN_MS));
      return canvasAccess.saveChange();
    });

  /**
   * Shows the state of a call. When its run is no longer followed, the result doesn't belong in the open
   * conversation.
   */
  function showCard(toolCall: AgentToolCall, run: FollowedRun, change: Partial<ToolCard>) {
    const { runId } = run;
    const existing = findCard(getState().toolCards, toolCall.toolCallId, runId);
    if (!existing && !isFollowed(run)) return;
    const order = existing?.order ?? store.takeOrder();
    setState(({ toolCards }) => {
      const nodeLabels = labelsForToolCall(context.current(), toolCards, toolCall, change.result);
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
    const isOfTurn = isFollowed(run) || getState().tasks.some((task) => task.id === id);
    if (!card || !isOfTurn || isHiddenAgentToolCall(toolCall)) return;
    const shownStatus = status === 'pending' ? 'approval' : status;
    const task = {
      id,
      text: text ?? friendlyToolProgress(toolCall, shownStatus, card.nodeLabels, card.result),
      status,
    };
    setState(({ tasks }) => ({ tasks: upsertProgressTask(tasks, task) }));
  }

  /** Handles a call that a run has announced. */
  function handle(toolCall: AgentToolCall) {
    const { run } = getState();
    if (!run || dispatched.has(toolCall.toolCallId)) return;
    dispatched.add(toolCall.toolCallId);
    if (done.isAnswered(keyOf(toolCall, run))) return;
    if (!toolCall.frontendExecuted) return showCard(toolCall, run, { status: 'running' });
    const approvalReason = getToolApprovalReason(toolCall, run.toolPermissionMode);
    if (approvalReason && !done.find(keyOf(toolCall, run))) {
      showCard(toolCall, run, { status: 'approval', approvalReason });
      showLine(toolCall, run, 'pending');
      noteQuestion(toolCall, run);
    } else {
      showCard(toolCall, run, { status: 'pending' });
      void runCanvasToolCall(toolCall);
    }
  }

  /**
   * Remembers the nodes of a question. Some of them may only be created by an earlier call of the same
   * step, so this waits for its turn.
   */
  function noteQuestion(toolCall: AgentToolCall, run: FollowedRun) {
    const key = keyOf(toolCall, run);
    lastExecution = lastExecution.then(() => {
      const card = findCard(getState().toolCards, toolCall.toolCallId, run.runId);
      if (card?.status !== 'approval' || !isOpen(run)) return;
      const asked = questions.find(key) ?? canvasAccess.noteAskedNodes(toolCall, run.runId);
      questions.note(key, asked);
      setState(({ toolCards }) => ({ toolCards: upsertToolCard(toolCards, { ...card, asked }) }));
    });
  }

  /** Runs a call, either at once or after the person has allowed it. */
  async function runCanvasToolCall(toolCall: AgentToolCall) {
    const run = getState().run;
    if (!run || !belongsTo(run, toolCall)) return;
    showCard(toolCall, run, { status: 'running', approvalReason: undefined });
    showLine(toolCall, run, 'running');
    await takeTurn(toolCall, run);
  }

  async function takeTurn(toolCall: AgentToolCall, run: FollowedRun) {
    const execution = lastExecution.then(() => execute(toolCall, run));
    lastExecution = execution.catch(() => {});
    await execution;
  }

  /** Whether the call is one of this run. The answer to an old question must not affect a newer run. */
  const belongsTo = ({ runId }: FollowedRun, { toolCallId }: AgentToolCall) =>
    findCard(getState().toolCards, toolCallId, runId) !== undefined;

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
        showCard(toolCall, run, { status: 'error', result, error });
        showLine(toolCall, run, 'error', 'Canvas change could not be saved');
        if (!isFollowed(run)) return;
        setState({ error: NOT_SAVED });
        return answerLater(toolCall, run, NOT_SAVED);
      }
    }
    if (result.ok && changesNodes(toolCall)) await context.refresh();
    showResult(toolCall, run, result);
    await answer(toolCall, run, result);
  }

  function showResult(toolCall: AgentToolCall, run: FollowedRun, result: AgentToolResult) {
    if (isUserRejectedResult(result)) {
      const settled = { error: undefined, approvalReason: undefined };
      showCard(toolCall, run, { status: 'completed', result, ...settled });
      return showLine(toolCall, run, 'skipped', 'Canvas change skipped');
    }
    const status = result.ok ? 'completed' : 'error';
    showCard(toolCall, run, { status, result, error: result.error });
    showLine(toolCall, run, status);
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
      void takeTurn(toolCall, run);
    }, PAUSE_BEFORE_ANSWERING_AGAIN_MS);
  }

  async function rejectToolCall(toolCall: AgentToolCall) {
    const run = getState().run;
    if (!run || !belongsTo(run, toolCall)) return;
    const { toolCallId, toolName } = toolCall;
    const result = { ok: false, toolCallId, toolName, error: 'User rejected this tool call' };
    // The answer outlasts the window, or a backend that is away would have the question come again.
    done.noteAndKeep(keyOf(toolCall, run), result);
    showResult(toolCall, run, result);
    await answer(toolCall, run, result);
  }

  return {
    handle,
    runCanvasToolCall,
    rejectToolCall,
    /** Prepares for the next run. Calls in `answered` are ignored if it announces them again. */
    forget(answered: Iterable<string> = []) {
      dispatched = new Set(answered);
    },
  };
}

const keyOf = ({ toolCallId }: AgentToolCall, { runId }: FollowedRun) => `${runId} ${toolCallId}`;

/** The reason why the person has to be asked first; undefined when that isn't needed. */
export function getToolApprovalReason(
  { toolName, requiresApproval }: AgentToolCall,
  mode: 'request' | 'auto',
) {
  const asks = toolName === 'deleteNodes' || toolName === 'queueNodes';
  if (mode === 'auto' && asks) return undefined;
  if (requiresApproval) return 'Approval requested by tool policy.';
  if (toolName === 'deleteNodes') return 'Deleting nodes requires approval.';
  if (toolName === 'queueNodes') return 'Generation requires permission before it runs.';
  return undefined;
}
