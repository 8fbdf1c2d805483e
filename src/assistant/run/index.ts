import type { AgentCanvasContext } from '../../../shared/agent/canvas-context.ts';
import { type AgentRunSummary, isActiveRunStatus } from '../../../shared/agent/run.ts';
import { type Failure, messageOf } from '../../../shared/failure.ts';
import { canonicalizeModelTags } from '../../../shared/model-tags.ts';
import { MORLAVEX_FLASH_CHAT_MODEL } from '../../../shared/morlavex-managed-models.ts';
import { pause } from '../../../shared/pause.ts';
import { timeZone } from '../../backend/time-zone.ts';
import { blankMessage, finishMessages, toRunAttachments } from '../trace/messages.ts';
import { followProgress } from '../trace/progress.ts';
import { createAgentRoutes } from './agent-routes.ts';
import type { AssistantEnvironment } from './environment.ts';
import { createRunFollower } from './follow-run.ts';
import {
  answeredToolCallsOfRun,
  collectClientRefMap,
  conversationOf,
  listConversations,
  pendingToolCallsOfRun,
  readConversation,
  settledToolCallsOfRun,
} from './saved-conversations.ts';
import {
  type AssistantSettings,
  createAssistantStore,
  emptyConversation,
  type Turn,
} from './state.ts';
import { createStoppedRuns } from './stopped-runs.ts';
import { createToolCalls } from './tool-calls.ts';

const PAUSES_BEFORE_LISTING_MS = [0, 1000, 3000, 10_000];

export type Assistant = ReturnType<typeof createAssistant>;

/**
 * Creates the assistant for a window. It has one open conversation, which belongs to the open project.
 */
export function createAssistant(
  environment: AssistantEnvironment,
  settings?: Partial<AssistantSettings>,
) {
  const { canvasAccess } = environment;
  const store = createAssistantStore(settings);
  const { getState, setState } = store;
  const routes = createAgentRoutes(environment.fetch);
  const stoppedRuns = createStoppedRuns(environment.storage, routes.cancel);
  let context: AgentCanvasContext | undefined;
  /** Counts the conversations. Answers for an earlier one are ignored. */
  let conversationCount = 0;
  /**
   * The project for which the person has started a new conversation. There, no older one is opened
   * automatically.
   */
  let leftEmptyFor: string | undefined;

  const describeCanvas = async () => {
    context = await canvasAccess.describe();
    return context;
  };
  const toolCalls = createToolCalls({
    store,
    routes,
    canvasAccess,
    storage: environment.storage,
    context: { current: () => context, refresh: async () => void (await describeCanvas()) },
  });
  const follower = createRunFollower({
    store,
    routes,
    toolCalls,
    environment,
    currentContext: () => context,
  });

  function beginTurn({ text, attachments, replaces }: Turn) {
    const { messages, dazoRedaring, modelName, toolPermissionMode } = getState();
    const place = replaces ? messages.findIndex(({ id }) => id === replaces) : -1;
    const earlier = finishMessages(place < 0 ? messages : messages.slice(0, place));
    const order = store.takeOrder();
    const said = { ...blankMessage('user', order), text, attachments };
    const how = { dazoRedaring, modelName, toolPermissionMode };
    const start = `Starting ${dazoRedaring ? 'DazoRedar' : 'agent'} run`;
    setState({
      messages: [...earlier, { ...said, ...how }],
      ...(place >= 0 && { toolCards: [] }),
      tasks: [{ id: 'start', text: start, status: 'running' }],
      reasoningText: '',
      error: undefined,
      stoppedRunId: undefined,
      isRunning: true,
      unsentTurn: undefined,
    });
    return said.id;
  }

  /** Sends a message. Answers false when it wasn't sent, so that the text stays in the field. */
  async function sendAgentMessage(turn: Turn) {
    const text = turn.text.trim();
    const { isRunning, modelName, conversationId } = getState();
    if (isRunning || (!text && turn.attachments.length === 0)) return false;
    if (!environment.hasAgreed()) {
      setState({ unsentTurn: turn });
      return false;
    }
    if (!modelName) {
      setState({ error: 'Select an agent model before sending.' });
      return false;
    }
    const replacesRunId = getState().messages.find(({ id }) => id === turn.replaces)?.runId;
    const messageId = beginTurn({ ...turn, text });
    // A saved conversation that is still loading must not replace this one.
    conversationCount += 1;
    const count = conversationCount;
    try {
      const target = await canvasAccess.ensureProjectSaved();
      const [idToken, canvasContext] = await Promise.all([
        environment.getIdToken(),
        describeCanvas(),
      ]);
      if (count !== conversationCount) return true;
      const { workflowId, workflowTitle } = canvasContext;
      const modelOptions = modelOptionsOf(getState());
      const run = await routes.start({
        workflowId,
        workflowTitle,
        canvasContext,
        chatId: conversationId,
        message: canonicalizeModelTags(text, environment.modelTags()),
        replacesRunId,
        attachments: toRunAttachments(turn.attachments),
        idToken,
        modelOptions,
      });
      if (count !== conversationCount) {
        stoppedRuns.stop(run.runId);
        return true;
      }
      environment.onRunStarted?.({ workflowId, prompt: text });
      const { toolPermissionMode } = modelOptions;
      const followed = { runId: run.runId, target, toolPermissionMode };
      setState(({ messages }) => ({
        run: followed,
        messages: messages.map((message) =>
          message.id === messageId ? { ...message, runId: run.runId } : message,
        ),
      }));
      toolCalls.forget();
      follower.follow(followed);
    } catch (failure) {
      if (count !== conversationCount) return true;
      if ((failure as Failure).code === 'AGENT_DATA_CONSENT_REQUIRED') {
        // The person may have agreed to an older version. The message is sent after the agreement to the
        // new one.
        setState(({ messages }) => ({
          messages: messages.filter(({ id }) => id !== messageId),
          tasks: [],
          isRunning: false,
          unsentTurn: turn,
        }));
        return true;
      }
      const error = messageOf(failure) || 'Failed to start new agent run';
      setState({
        error,
        isRunning: false,
        tasks: [{ id: 'model', text: error, status: 'error' }],
      });
    }
    return true;
  }

  /** Stops the run in this window at once, whatever the backend answers. */
  function cancelRun() {
    const { run, isRunning } = getState();
    if (!isRunning && !run) return;
    conversationCount += 1;
    const runId = run?.runId ?? '';
    const stopped = { type: 'run_cancelled', runId, eventId: '', createdAt: '' } as const;
    setState(({ tasks }) => ({ tasks: followProgress(tasks, stopped) }));
    follower.end(runId);
    setState({ stoppedRunId: run?.runId });
    if (run) stoppedRuns.stop(run.runId);
  }

  /** Stops the run and opens an empty conversation. */
  function startNewConversation() {
    const { run, stoppedRunId } = getState();
    if (run) stoppedRuns.stop(run.runId);
    reset();
    // The generations that the run has started go on.
    setState({ stoppedRunId: run?.runId ?? stoppedRunId });
    leftEmptyFor = canvasAccess.openProject()?.workflowId;
    canvasAccess.restoreClientRefs({});
  }

  function reset() {
    conversationCount += 1;
    follower.leave();
    toolCalls.forget();
    setState(emptyConversation());
  }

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
    conversationCount += 1;
    const count = conversationCount;
    try {
      await stoppedRuns.settle(runId);
      const run = await routes.getRun(runId);
      const conversationId = conversationOf(run);
      const others = await routes.listTurns(run.workflowId, conversationId).catch(() => []);
      // This run was loaded after the others, so it is the most recent state.
      const turns = [...others.filter((other) => other.runId !== runId), run];
      const seen = await describeCanvas();
      const target = canvasAccess.openProject();
      if (count !== conversationCount || target?.workflowId !== run.workflowId) return;
      const conversation = readConversation(turns, run, { context: seen, target });
      canvasAccess.restoreClientRefs(collectClientRefMap(turns));
      for (const [call, result] of settledToolCallsOfRun(run)) {
        canvasAccess.recallToolCall(call, runId, result);
      }
      follower.leave();
      setState(conversation);
      toolCalls.forget(answeredToolCallsOfRun(run));
      if (!conversation.run) return;
      const seenIds = run.events.map(({ eventId }) => eventId);
      follower.follow(conversation.run, { seenIds, after: seenIds.at(-1) });
      for (const toolCall of pendingToolCallsOfRun(run)) toolCalls.handle(toolCall);
    } catch (failure) {
      if (count === conversationCount)
        setState({ error: messageOf(failure) || 'Failed to open saved conversation' });
    }
  }

  /** Opens the newest conversation of the project, unless one is open already. */
  async function openNewestConversation() {
    const workflowId = canvasAccess.openProject()?.workflowId;
    const count = conversationCount;
    const isWanted = () =>
      count === conversationCount &&
      getState().messages.length === 0 &&
      workflowId !== leftEmptyFor;
    if (!isWanted()) return;
    const [newest] = await loadConversationHistory();
    if (newest && isWanted()) await openSavedConversation(newest.runId);
  }

  /**
   * Opens the project's newest conversation if its run goes on, so that the run's questions are seen
   * while the panel is closed. Nobody has asked for this, so a failure isn't shown.
   */
  async function openActiveConversation() {
    const workflowId = canvasAccess.openProject()?.workflowId;
    const count = conversationCount;
    if (!workflowId || getState().messages.length > 0 || workflowId === leftEmptyFor) return;
    const runs = await listPatiently(workflowId, () => count === conversationCount);
    const [newest] = listConversations(runs);
    if (!newest || !isActiveRunStatus(newest.status) || count !== conversationCount) return;
    await openSavedConversation(newest.runId);
  }

  /** At the start of the application, the window may be there before the backend is. */
  async function listPatiently(workflowId: string, isWanted: () => boolean) {
    for (const ms of PAUSES_BEFORE_LISTING_MS) {
      if (ms > 0) await pause(ms);
      if (!isWanted()) break;
      const runs = await routes.list(workflowId).catch(() => undefined);
      if (runs) return runs;
    }
    return [];
  }

  async function deleteConversation(entry: AgentRunSummary) {
    const conversationId = conversationOf(entry);
    await routes.deleteConversation(entry.workflowId, conversationId);
    if (conversationId === getState().conversationId) startNewConversation();
  }

  return {
    store,
    sendAgentMessage,
    /** Sends the message that has waited for the person's agreement. */
    sendUnsentTurn: async () => {
      const { unsentTurn } = getState();
      return unsentTurn ? sendAgentMessage(unsentTurn) : false;
    },
    cancelRun,
    startNewConversation,
    /**
     * Closes the conversation, because another project was opened or the person has signed out. A run
     * that has asked something can still be answered when its project is open again.
     */
    leaveProject() {
      const { run, toolCards } = getState();
      const isAsking = toolCards.some(
        ({ status, runId }) => status === 'approval' && runId === run?.runId,
      );
      if (run && !isAsking) stoppedRuns.stop(run.runId);
      reset();
      leftEmptyFor = undefined;
    },
    runCanvasToolCall: toolCalls.runCanvasToolCall,
    rejectToolCall: toolCalls.rejectToolCall,
    loadConversationHistory,
    openSavedConversation,
    openNewestConversation,
    openActiveConversation,
    deleteConversation,
    close: () => follower.leave(),
  };
}

function modelOptionsOf({ modelName, dazoRedaring, toolPermissionMode }: AssistantSettings) {
  const isFlash = modelName === MORLAVEX_FLASH_CHAT_MODEL.gatewayId;
  const usual = isFlash ? 'high' : 'provider-default';
  const deep = isFlash ? 'max' : 'high';
  return {
    reasoning: dazoRedaring ? deep : usual,
    dazoRedaring,
    modelName,
    toolPermissionMode,
    ...timeZone(),
  };
}
