import type { AgentCanvasContext } from '../../../shared/agent/canvas-context.ts';
import type { AgentRunSummary } from '../../../shared/agent/run.ts';
import { type Failure, messageOf } from '../../../shared/failure.ts';
import { canonicalizeModelTags } from '../../../shared/model-tags.ts';
import { MORLAVEX_FLASH_CHAT_MODEL } from '../../../shared/morlavex-managed-models.ts';
import { timeZone } from '../../backend/time-zone.ts';
import { blankMessage, finishMessages, toRunAttachments } from '../trace/messages.ts';
import { followProgress } from '../trace/progress.ts';
import { createAgentRoutes } from './agent-routes.ts';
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
import type { Surroundings } from './surroundings.ts';
import { createToolCalls } from './tool-calls.ts';

export type Assistant = ReturnType<typeof createAssistant>;

/** The window's side of the assistant: one conversation about the open project. */
export function createAssistant(surroundings: Surroundings, settings?: Partial<AssistantSettings>) {
  const { hands } = surroundings;
  const store = createAssistantStore(settings);
  const { getState, setState } = store;
  const routes = createAgentRoutes(surroundings.fetch);
  const stoppedRuns = createStoppedRuns(surroundings.storage, routes.cancel);
  let context: AgentCanvasContext | undefined;
  /** Goes up when another conversation takes the place of this one: what was on its way is dropped. */
  let era = 0;
  /** The project in which the person began anew: nothing old is opened there behind their back. */
  let leftEmptyFor: string | undefined;

  const see = async () => {
    context = await hands.describe();
    return context;
  };
  const toolCalls = createToolCalls({
    store,
    routes,
    hands,
    storage: surroundings.storage,
    context: { current: () => context, refresh: async () => void (await see()) },
  });
  const follower = createRunFollower({
    store,
    routes,
    toolCalls,
    surroundings,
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
      isRunning: true,
      unsentTurn: undefined,
    });
    return said.id;
  }

  /** False when nothing was sent, so that the words stay where they are. */
  async function sendAgentMessage(turn: Turn) {
    const text = turn.text.trim();
    const { isRunning, modelName, conversationId } = getState();
    if (isRunning || (!text && turn.attachments.length === 0)) return false;
    if (!surroundings.hasAgreed()) {
      setState({ unsentTurn: turn });
      return false;
    }
    if (!modelName) {
      setState({ error: 'Select an agent model before sending.' });
      return false;
    }
    const messageId = beginTurn({ ...turn, text });
    // An older conversation may be about to open: it must not take the place of what is said now.
    era += 1;
    const mine = era;
    try {
      const target = await hands.ensureProjectSaved();
      const [idToken, canvasContext] = await Promise.all([surroundings.getIdToken(), see()]);
      if (mine !== era) return true;
      const { workflowId, workflowTitle } = canvasContext;
      const run = await routes.start({
        workflowId,
        workflowTitle,
        canvasContext,
        chatId: conversationId,
        message: canonicalizeModelTags(text, surroundings.modelTags()),
        attachments: toRunAttachments(turn.attachments),
        idToken,
        modelOptions: modelOptionsOf(getState()),
      });
      if (mine !== era) {
        stoppedRuns.stop(run.runId);
        return true;
      }
      surroundings.onRunStarted?.({ workflowId, prompt: text });
      const followed = { runId: run.runId, target };
      setState({ run: followed });
      toolCalls.forget();
      follower.follow(followed);
    } catch (failure) {
      if (mine !== era) return true;
      if ((failure as Failure).code === 'AGENT_DATA_CONSENT_REQUIRED') {
        // Agreed to an older text, perhaps: the same words go out after the new one.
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

  /** At once here, whatever the backend says and when. */
  function cancelRun() {
    const { run, isRunning } = getState();
    if (!isRunning && !run) return;
    era += 1;
    const runId = run?.runId ?? '';
    const stopped = { type: 'run_cancelled', runId, eventId: '', createdAt: '' } as const;
    setState(({ tasks }) => ({ tasks: followProgress(tasks, stopped) }));
    follower.end(runId);
    if (run) stoppedRuns.stop(run.runId);
  }

  /** An empty conversation in place of the open one, whose run ends. */
  function startNewConversation() {
    const { run } = getState();
    if (run) stoppedRuns.stop(run.runId);
    reset();
    leftEmptyFor = hands.openProject()?.workflowId;
    hands.restoreClientRefs({});
  }

  function reset() {
    era += 1;
    follower.leave();
    toolCalls.forget();
    setState(emptyConversation());
  }

  async function loadConversationHistory() {
    const workflowId = hands.openProject()?.workflowId;
    if (!workflowId) return [];
    try {
      return listConversations(await routes.list(workflowId));
    } catch (failure) {
      setState({ error: messageOf(failure) || 'Failed to load conversation history' });
      return [];
    }
  }

  async function openSavedConversation(runId: string) {
    era += 1;
    const mine = era;
    try {
      await stoppedRuns.settle(runId);
      const run = await routes.getRun(runId);
      const conversationId = conversationOf(run);
      const others = await routes.listTurns(run.workflowId, conversationId).catch(() => []);
      // Read last: what has happened meanwhile stands in it.
      const turns = [...others.filter((other) => other.runId !== runId), run];
      const seen = await see();
      const target = hands.openProject();
      if (mine !== era || target?.workflowId !== run.workflowId) return;
      const conversation = readConversation(turns, run, { context: seen, target });
      hands.restoreClientRefs(collectClientRefMap(turns));
      for (const [call, result] of settledToolCallsOfRun(run)) {
        hands.recallToolCall(call, runId, result);
      }
      follower.leave();
      setState(conversation);
      toolCalls.forget(answeredToolCallsOfRun(run));
      if (!conversation.run) return;
      const seenIds = run.events.map(({ eventId }) => eventId);
      follower.follow(conversation.run, { seenIds, after: seenIds.at(-1) });
      for (const toolCall of pendingToolCallsOfRun(run)) toolCalls.handle(toolCall);
    } catch (failure) {
      if (mine === era)
        setState({ error: messageOf(failure) || 'Failed to open saved conversation' });
    }
  }

  /** What was last said about the open project, unless something is being said. */
  async function openNewestConversation() {
    const workflowId = hands.openProject()?.workflowId;
    const mine = era;
    const isWanted = () =>
      mine === era && getState().messages.length === 0 && workflowId !== leftEmptyFor;
    if (!isWanted()) return;
    const [newest] = await loadConversationHistory();
    if (newest && isWanted()) await openSavedConversation(newest.runId);
  }

  async function deleteConversation(entry: AgentRunSummary) {
    const conversationId = conversationOf(entry);
    await routes.deleteConversation(entry.workflowId, conversationId);
    if (conversationId === getState().conversationId) startNewConversation();
  }

  return {
    store,
    sendAgentMessage,
    /** Once the person has agreed. */
    sendUnsentTurn: async () => {
      const { unsentTurn } = getState();
      return unsentTurn ? sendAgentMessage(unsentTurn) : false;
    },
    cancelRun,
    startNewConversation,
    /** Another project was opened: its conversations are others. */
    leaveProject() {
      const { run } = getState();
      if (run) stoppedRuns.stop(run.runId);
      reset();
      leftEmptyFor = undefined;
    },
    runCanvasToolCall: toolCalls.runCanvasToolCall,
    rejectToolCall: toolCalls.rejectToolCall,
    loadConversationHistory,
    openSavedConversation,
    openNewestConversation,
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
