import { type Failure, messageOf } from '../../../shared/failure.ts';
import { canonicalizeModelTags } from '../../../shared/model-tags.ts';
import { MORLAVEX_FLASH_CHAT_MODEL } from '../../../shared/morlavex-managed-models.ts';
import { timeZone } from '../../backend/time-zone.ts';
import { blankMessage, finishMessages, toRunAttachments } from '../trace/messages.ts';
import type { AssistantEnvironment } from './environment.ts';
import type { OpenConversation } from './open-conversation.ts';
import type { AssistantSettings, AssistantStore, Turn } from './state.ts';

interface Sending {
  messageId: string;
  /** The run of the message that this one replaces. */
  replacesRunId: string | undefined;
  /** Whether the conversation is still the one that the message was written in. */
  isOpen(): boolean;
}

/** Sends the person's messages. Each starts a run of the assistant, which is then followed. */
export function createMessageSender(
  environment: AssistantEnvironment,
  conversation: OpenConversation,
) {
  const { store, routes, steps } = conversation;
  const { getState, setState } = store;

  /** Sends a message. Answers false when it wasn't sent, so that the text stays in the field. */
  async function sendAgentMessage(written: Turn) {
    const turn = { ...written, text: written.text.trim() };
    const { isRunning, modelName, messages } = getState();
    if (isRunning || (!turn.text && turn.attachments.length === 0)) return false;
    if (!environment.hasAgreed()) {
      setState({ unsentTurn: written });
      return false;
    }
    if (!modelName) {
      setState({ error: 'Select an agent model before sending.' });
      return false;
    }
    const replacesRunId = messages.find(({ id }) => id === turn.replaces)?.runId;
    const messageId = showTurn(store, turn);
    // A saved conversation that is still loading must not replace this one.
    const isOpen = steps.begin();
    try {
      await startRun(turn, { messageId, replacesRunId, isOpen });
    } catch (failure) {
      if (isOpen()) showFailure(failure, { messageId, written });
    }
    return true;
  }

  async function startRun(turn: Turn, { messageId, replacesRunId, isOpen }: Sending) {
    const target = await environment.canvasAccess.ensureProjectSaved();
    const [idToken, canvasContext] = await Promise.all([
      environment.getIdToken(),
      conversation.describeCanvas(turn.attachments),
    ]);
    if (!isOpen()) return;
    const { workflowId, workflowTitle } = canvasContext;
    const modelOptions = modelOptionsOf(getState());
    const { runId } = await routes.start({
      workflowId,
      workflowTitle,
      canvasContext,
      chatId: getState().conversationId,
      message: canonicalizeModelTags(turn.text, environment.modelTags()),
      replacesRunId,
      attachments: toRunAttachments(turn.attachments),
      idToken,
      modelOptions,
    });
    if (!isOpen()) return conversation.stoppedRuns.stop(runId);
    const run = { runId, target, toolPermissionMode: modelOptions.toolPermissionMode };
    setState(({ messages }) => ({
      run,
      messages: messages.map((message) =>
        message.id === messageId ? { ...message, runId } : message,
      ),
    }));
    conversation.follow(run);
  }

  function showFailure(
    failure: unknown,
    { messageId, written }: { messageId: string; written: Turn },
  ) {
    if ((failure as Failure).code === 'AGENT_DATA_CONSENT_REQUIRED') {
      // The person may have agreed to an older version. The message is sent after the agreement to the
      // new one.
      return setState(({ messages }) => ({
        messages: messages.filter(({ id }) => id !== messageId),
        tasks: [],
        isRunning: false,
        unsentTurn: written,
      }));
    }
    const error = messageOf(failure) || 'Failed to start new agent run';
    setState({
      error,
      turnError: error,
      isRunning: false,
      tasks: [{ id: 'model', text: error, status: 'error' }],
    });
  }

  return {
    sendAgentMessage,
    /** Sends the message that has waited for the person's agreement. */
    async sendUnsentTurn() {
      const { unsentTurn } = getState();
      return unsentTurn ? sendAgentMessage(unsentTurn) : false;
    },
  };
}

/** Shows the message in the conversation, in place of the one that it replaces. Answers its id. */
function showTurn(store: AssistantStore, { text, attachments, replaces }: Turn) {
  const { messages, toolCards, dazoRedaring, modelName, toolPermissionMode } = store.getState();
  const order = store.takeOrder();
  const end = messages.find(({ id }) => id === replaces)?.order ?? order;
  const isEarlier = (item: { order: number }) => item.order < end;
  const said = { ...blankMessage('user', order), text, attachments };
  const how = { dazoRedaring, modelName, toolPermissionMode };
  const start = `Starting ${dazoRedaring ? 'DazoRedar' : 'agent'} run`;
  store.setState({
    messages: [...finishMessages(messages.filter(isEarlier)), { ...said, ...how }],
    toolCards: toolCards.filter(isEarlier),
    tasks: [{ id: 'start', text: start, status: 'running' }],
    reasoningText: '',
    error: undefined,
    turnError: undefined,
    stoppedRunId: undefined,
    isRunning: true,
    unsentTurn: undefined,
  });
  return said.id;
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
