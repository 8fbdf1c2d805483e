import { type AgentRunSummary, isActiveRunStatus } from '../../../shared/agent/run.ts';
import { messageOf } from '../../../shared/failure.ts';
import { pause } from '../../../shared/pause.ts';
import type { CanvasAccess } from './environment.ts';
import type { OpenConversation } from './open-conversation.ts';
import {
  collectClientRefMap,
  conversationOf,
  listConversations,
  readConversation,
  settledToolCallsOfRun,
} from './saved-conversations.ts';

type ListedRun = Pick<AgentRunSummary, 'runId' | 'workflowId' | 'conversationId'>;

const PAUSES_BEFORE_LISTING_MS = [0, 1000, 3000, 10_000];

/** Lists, opens and deletes the saved conversations of the open project. */
export function createHistory(canvasAccess: CanvasAccess, conversation: OpenConversation) {
  const { store, routes, steps } = conversation;
  const { getState, setState } = store;

  async function loadConversationHistory() {
    const workflowId = canvasAccess.openProject()?.workflowId;
    if (!workflowId) return [];
    try {
      return listConversations(await routes.list(workflowId));
    } catch (failure) {
      setState({ error: messageOf(failure) || 'Failed to load conversation history' });
      return [];
    }
  }

  let opening: Promise<void> = Promise.resolve();

  /** Shows that a conversation is on its way. */
  async function showOpening(work: Promise<void>) {
    opening = work;
    setState({ isOpening: true });
    await work;
    if (opening === work) setState({ isOpening: false });
  }

  async function open(newest: ListedRun) {
    const { runId, workflowId } = newest;
    const isAwaited = steps.begin();
    try {
      await conversation.stoppedRuns.settle(runId);
      const [listed, context] = await Promise.all([
        routes.listTurns(workflowId, conversationOf(newest)).catch(() => []),
        conversation.describeCanvas(),
      ]);
      const run = listed.find((turn) => turn.runId === runId) ?? (await routes.getRun(runId));
      const turns = [...listed.filter((turn) => turn !== run), run];
      const target = canvasAccess.openProject();
      if (!isAwaited() || target?.workflowId !== run.workflowId) return;
      const saved = readConversation(turns, run, { context, target });
      canvasAccess.restoreClientRefs(collectClientRefMap(turns));
      for (const [call, result] of settledToolCallsOfRun(run)) {
        canvasAccess.recallToolCall(call, runId, result);
      }
      conversation.show(saved, run);
    } catch (failure) {
      if (isAwaited())
        setState({ error: messageOf(failure) || 'Failed to open saved conversation' });
    }
  }

  /** Opens the conversation of a run that was listed. */
  const openSavedConversation = (newest: ListedRun) => showOpening(open(newest));

  async function openNewest() {
    const isAwaited = steps.watch();
    const [newest] = await loadConversationHistory();
    if (newest && isAwaited()) await open(newest);
  }

  /** At the start of the application, the window may be there before the backend is. */
  async function listPatiently(workflowId: string, isAwaited: () => boolean) {
    for (const ms of PAUSES_BEFORE_LISTING_MS) {
      if (ms > 0) await pause(ms);
      if (!isAwaited()) break;
      const runs = await routes.list(workflowId).catch(() => undefined);
      if (runs) return runs;
    }
    return [];
  }

  return {
    loadConversationHistory,
    openSavedConversation,

    /** Opens the newest conversation of the project, unless one is open already. */
    async openNewestConversation() {
      if (conversation.isUntouched()) await showOpening(openNewest());
    },

    /** Waits for the conversation that is on its way, which the next message belongs to. */
    async untilOpened() {
      if (getState().isOpening) await opening;
    },

    /**
     * Opens the project's newest conversation if its run goes on, so that the run's questions are seen
     * while the panel is closed. Nobody has asked for this, so a failure isn't shown.
     */
    async openActiveConversation() {
      const workflowId = canvasAccess.openProject()?.workflowId;
      if (!workflowId || !conversation.isUntouched()) return;
      const isAwaited = steps.watch();
      const [newest] = listConversations(await listPatiently(workflowId, isAwaited));
      if (!newest || !isActiveRunStatus(newest.status) || !isAwaited()) return;
      await openSavedConversation(newest);
    },

    async deleteConversation(entry: AgentRunSummary) {
      const conversationId = conversationOf(entry);
      await routes.deleteConversation(entry.workflowId, conversationId);
      if (conversationId === getState().conversationId) conversation.startNewConversation();
    },
  };
}
