import type { AgentToolCall, AgentToolResult } from '../../../shared/agent/run.ts';
import { messageOf } from '../../../shared/failure.ts';
import type { NewAgentChatMessage, NewAgentChatRepository } from '../../db/new-agent-chat.ts';
import type { AgentRunRecord } from '../store/run-record.ts';
import type { RunStore } from '../store/run-store.ts';

export type RunConversation = ReturnType<typeof createRunConversation>;

/** Stores the messages of a run, for the user and for later turns. */
export function createRunConversation({
  runs,
  chat,
}: {
  runs: RunStore;
  chat: NewAgentChatRepository;
}) {
  /** Stores a message. An error is only logged, since the user has already read the text. */
  function keep(run: AgentRunRecord, message: Omit<NewAgentChatMessage, 'conversationId'>) {
    const { runId, conversationId, workflowId } = run;
    const place = { runId, conversationId, workflowId, generationId: runId };
    try {
      return chat.appendNewAgentChatMessage({ ...place, ...message });
    } catch (error) {
      console.error('[New Agent] failed to keep chat message:', messageOf(error));
    }
  }

  /** Adds to the run's answer. All steps speak in one message, each in paragraphs of its own. */
  function keepWords(run: AgentRunRecord, content: string) {
    const last = run.transcript.at(-1);
    if (last?.role === 'assistant') last.content = `${last.content.trimEnd()}\n\n${content}`;
    else run.transcript.push({ role: 'assistant', content, timestamp: new Date().toISOString() });
  }

  function keepAnswer(run: AgentRunRecord, content: string, metadata: object) {
    keepWords(run, content);
    const { modelName } = run.model;
    keep(run, { role: 'assistant', content, metadata: { model: modelName, ...metadata } });
    runs.saveRunRecord(run);
  }

  return {
    keepQuestion(run: AgentRunRecord) {
      const { message: content, attachments, model } = run;
      const { modelName, reasoning } = model;
      const metadata = { model: modelName, reasoning, source: 'new-agent' };
      const kept = keep(run, { role: 'user', content, attachments, metadata });
      run.userMessageOrder = kept?.messageOrder;
      runs.saveRunRecord(run);
    },

    keepAnswer,

    /**
     * Stores what the model says beside its tool calls. Only people read that again; for later turns,
     * the model gets the answer alone.
     */
    keepWordsOfStep(run: AgentRunRecord, content: string) {
      keepWords(run, content);
      runs.saveRunRecord(run);
    },

    /** Stores the part of an interrupted answer that the user has already read. */
    keepCutOffAnswer(run: AgentRunRecord) {
      const { events, transcript } = run;
      const start = events.findLastIndex(({ type }) => type === 'model_request_started');
      const step = events.slice(start + 1);
      if (step.some(({ type }) => type === 'tool_call')) return;
      const content = step
        .map((event) => (event.type === 'assistant_delta' ? event.delta : ''))
        .join('');
      const kept = transcript.findLast(({ role }) => role === 'assistant')?.content;
      const isKept = kept?.endsWith(content);
      if (content && !isKept) keepAnswer(run, content, { source: 'new-agent' });
    },

    /** Adds a message written by us, for a run whose model says nothing. */
    appendAssistantText(run: AgentRunRecord, text: string) {
      runs.appendRunEvent(run, { type: 'assistant_delta', delta: text });
      keepAnswer(run, text, { source: 'new-agent-fallback' });
    },

    keepToolResult(
      run: AgentRunRecord,
      { toolCallId, toolName }: AgentToolCall,
      content: AgentToolResult,
    ) {
      const metadata = { toolCallId, toolName, source: 'new-agent-tool' };
      keep(run, { role: 'tool', content, metadata });
    },
  };
}
