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

  async function openSavedConversation(runId: string) {
    const isAwaited = steps.begin();
    try {
      await conversation.stoppedRuns.settle(runId);
      const run = await routes.getRun(runId);
      const others = await routes.listTurns(run.workflowId, conversationOf(run)).catch(() => []);
      // This run was loaded after the others, so it is the most recent state.
      const turns = [...others.filter((other) => other.runId !== runId), run];
      const context = await conversation.describeCanvas();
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
      if (!conversation.isUntouched()) return;
      const isAwaited = steps.watch();
      const [newest] = await loadConversationHistory();
      if (newest && isAwaited()) await openSavedConversation(newest.runId);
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
      await openSavedConversation(newest.runId);
    },

    async deleteConversation(entry: AgentRunSummary) {
      const conversationId = conversationOf(entry);
      await routes.deleteConversation(entry.workflowId, conversationId);
      if (conversationId === getState().conversationId) conversation.startNewConversation();
    },
  };
}
