/*
 * Turns a request into a stored run and hands it to the loop. Consent is checked first, then an
 * edited turn is deleted, and only then is the history read from which the new run is made. The
 * caller gets the run as it is before its first step. A title for the conversation is made
 * alongside, and the run neither waits for it nor fails with it.
 */
import type { AgentRunRequest } from '../../../shared/agent/run.ts';
import { Failure, messageOf } from '../../../shared/failure.ts';
import { textOf } from '../../../shared/fields.ts';
import { observeAgentTrace } from '../../../shared/product-analytics.ts';
import type { NewAgentChatRepository } from '../../db/new-agent-chat.ts';
import { readWorkflowDocsForAgent } from '../../services/library/workflow-docs.ts';
import type { requireAgentDataConsent } from '../../services/providers/managed-provider-credentials.ts';
import { conversationTitleSource, type generateConversationTitle } from '../conversation-title.ts';
import { getNewAgentModelStatusForOptions } from '../model/index.ts';
import type { WorkflowAgentStates } from '../state/workflow-agent-state.ts';
import type { AgentRunRecord, RunModelOptions } from '../store/run-record.ts';
import type { RunFilter, RunStore } from '../store/run-store.ts';
import { sanitizeConversationHistory } from './conversation-history.ts';
import { describeOmissions } from './left-out.ts';
import { liveRunOf } from './live-run.ts';
import { sanitizeRunAttachments } from './run-attachments.ts';
import type { RunConversation } from './run-conversation.ts';
import type { RunLoop } from './run-loop.ts';
import { reportRun, telemetryIdsOf } from './run-telemetry.ts';

/** A request to start a run. Only the canvas and a message are required. */
export type NewRunRequest = Pick<AgentRunRequest, 'workflowId' | 'canvasContext'> &
  Partial<Omit<AgentRunRequest, 'modelOptions'>> & {
    conversationId?: string;
    modelOptions?: RunModelOptions;
  };

/**
 * Starts one turn of a conversation. Returns the run's first state; the run continues by itself.
 */
export function createRunStart(parts: {
  runs: RunStore;
  states: WorkflowAgentStates;
  chat: NewAgentChatRepository;
  libraryDir: string;
  conversation: RunConversation;
  loop: RunLoop;
  reconcileGenerationLedger(workflowId: string): void;
  deleteRuns(filter: RunFilter): void;
  requireAgentDataConsent: typeof requireAgentDataConsent;
  generateConversationTitle: typeof generateConversationTitle;
}) {
  const { runs, states, chat } = parts;
  /**
   * The conversations for which a title is being made, since the next message may arrive before it
   * is there.
   */
  const beingNamed = new Set<string>();

  async function startNewAgentRun(request: NewRunRequest) {
    const { workflowId, workflowTitle, canvasContext } = request;
    const message = String(request.message ?? '');
    const conversationId = textOf(request.chatId) || textOf(request.conversationId);
    if (!conversationId) throw new Failure('chatId is required', { statusCode: 400 });
    // The request's own token goes before the one in its model options, and an empty one becomes
    // undefined.
    const idToken = textOf(request.idToken) || textOf(request.modelOptions?.idToken) || undefined;
    const modelOptions = { ...request.modelOptions, idToken };
    // This may throw, so it comes before anything is deleted or created; a refused request leaves
    // the edited turn in place.
    await parts.requireAgentDataConsent({ idToken, timezone: modelOptions.timezone });
    parts.reconcileGenerationLedger(workflowId);

    // This has to come before the messages are read below, or the model would still get the turn
    // that was replaced.
    const title = forgetRun(textOf(request.replacesRunId), conversationId);
    const attachments = sanitizeRunAttachments(request.attachments);
    const conversationHistory = sanitizeConversationHistory(
      chat.listNewAgentChatMessages(conversationId),
    );
    // No history means a new conversation, or one whose only turn was just deleted. The reset has
    // to come before the state is read for the record.
    if (!conversationHistory.length) states.resetWorkflowAgentConversationState(workflowId);

    // The system prompt can stay empty here because the loop refreshes it before each model
    // request.
    const run = runs.createRunRecord({
      workflowId,
      workflowTitle,
      title,
      conversationId,
      conversationHistory,
      canvasContext,
      message,
      effectiveMessage: message.trim(),
      attachments,
      modelOptions,
      model: getNewAgentModelStatusForOptions(modelOptions),
      workflowAgentState: states.getWorkflowAgentState(workflowId),
      systemPrompt: '',
    });
    // The attachments are those of the request and not the sanitized ones, since what sanitizing
    // dropped could no longer be described from the latter.
    liveRunOf(run).leftOut = describeOmissions({
      attachments: request.attachments,
      canvasContext,
      documents: readWorkflowDocsForAgent(parts.libraryDir, workflowId),
    });
    parts.conversation.keepQuestion(run);

    void observeAgentTrace({ name: 'agent-run', ...telemetryIdsOf(run) });
    reportRun(run, 'started');
    void nameConversation(run);
    // The loop starts in a microtask, so the state serialized on the next line is still the one
    // from before the loop's first change.
    parts.loop.scheduleAgentContinuation(run);
    return runs.serializeRun(run);
  }

  /**
   * Deletes the turn of a message that was edited: neither the model nor a reader of the conversation
   * should meet both. Returns the conversation's title, which the new turn keeps.
   */
  function forgetRun(runId: string, conversationId: string) {
    // The title is looked up before the deletion, which may remove the run that holds it.
    const title = runs.findConversationTitle(conversationId);
    if (runId) parts.deleteRuns({ runId, conversationId });
    return title;
  }

  async function nameConversation(run: AgentRunRecord) {
    const { runId, conversationId: chatId, attachments, modelOptions } = run;
    // There is no await between this check and the add below, so two messages in quick succession
    // can't both ask for a title.
    if (beingNamed.has(chatId) || runs.findConversationTitle(chatId)) return;
    // The title comes from the conversation's first question, also when an earlier attempt failed
    // and a later message tries again. In a new conversation that is the run's own message.
    const first = run.conversationHistory.find(({ role }) => role === 'user')?.content;
    const message = conversationTitleSource(first || run.message, attachments);
    if (!message) return;
    beingNamed.add(chatId);
    try {
      const title = await parts.generateConversationTitle({
        message,
        modelOptions: { ...modelOptions, chatId, generationId: `${runId}-title` },
      });
      // The run may have been deleted while the title was being made, and its title is then
      // dropped.
      if (runs.getRun(runId)) runs.setConversationTitle(chatId, title);
    } catch (error) {
      // A failure is only logged. The conversation stays without a title, so its next message
      // tries again.
      console.warn('[New Agent] conversation title generation failed:', messageOf(error));
    } finally {
      // Also cleared after a failure, or this conversation could get no title until the process
      // restarts.
      beingNamed.delete(chatId);
    }
  }

  return startNewAgentRun;
}
