import { memo, useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { isHiddenAgentToolCall } from '../../../shared/agent/agent-tool-presentation.ts';
import { countWithNoun } from '../../../shared/count.ts';
import { isQueuedBy } from '../../agents/tools/agent-orders.ts';
import { generationQueue } from '../../queue/index.ts';
import { isLive } from '../../queue/queue-job.ts';
import { Button } from '../../ui/button.tsx';
import { Notice } from '../../ui/notice.tsx';
import { openChat } from '../../ui/open-view.ts';
import { speak } from '../../ui/spoken-news.tsx';
import { assistant } from '../assistant.ts';
import { ConversationEntry } from '../chat/Conversation.tsx';
import { ProgressList } from '../chat/ProgressList.tsx';
import { Reasoning } from '../chat/Reasoning.tsx';
import { ToolCallCard } from '../chat/ToolCallCard.tsx';
import { turnAfterFailure } from '../run/turn-after-failure.ts';
import type { AgentChatMessage } from '../trace/messages.ts';
import { withPresentState } from '../trace/progress.ts';
import { isGenerationApprovalCard, keyOfCard, type ToolCard } from '../trace/tool-cards.ts';
import { AssistantMessage } from './AssistantMessage.tsx';
import { focusActions } from './focus-actions.ts';
import { UserMessage } from './UserMessage.tsx';
import { useConversation } from './use-conversation.ts';

/** The messages and the steps on the canvas in order, and what the assistant is doing now. */
export function ConversationItems() {
  const messages = useConversation((state) => state.messages);
  const toolCards = useConversation((state) => state.toolCards);
  const lastOwn = messages.findLast(({ role }) => role === 'user');
  const shownCards = toolCards.filter(
    (card) => !isHiddenAgentToolCall(card.toolCall, card.result) && !isGenerationApprovalCard(card),
  );
  const items = [...messages, ...shownCards].sort((a, b) => a.order - b.order);
  const earlier = useEarlier(items.length);
  return (
    <>
      {items.map((item, index) =>
        'toolCall' in item ? (
          <ToolItem key={keyOfCard(item)} card={item} />
        ) : (
          <MessageItem
            key={item.id}
            message={item}
            isLastOwn={item === lastOwn}
            isEarlier={index < earlier}
          />
        ),
      )}
      <LiveTrace />
    </>
  );
}

const MessageItem = memo(function MessageItem({
  message,
  isLastOwn,
  isEarlier,
}: {
  message: AgentChatMessage;
  isLastOwn: boolean;
  isEarlier: boolean;
}) {
  const isOwn = message.role === 'user';
  const [isNew] = useState(() => isLastOwn && assistant.store.getState().isRunning);
  return (
    <ConversationEntry
      messageId={`message:${message.id}`}
      scrollAnchor={isOwn}
      isNew={isNew}
      isEarlier={isEarlier}
      isGrowing={message.isStreaming}
      isQuiet={isOwn}
    >
      {isOwn ? (
        <UserMessage message={message} isLast={isLastOwn} />
      ) : (
        <AssistantMessage message={message} />
      )}
    </ConversationEntry>
  );
});

const ToolItem = memo(function ToolItem({ card }: { card: ToolCard }) {
  return (
    <ConversationEntry messageId={`tool:${keyOfCard(card)}`}>
      <ToolCallCard
        card={card}
        onApprove={assistant.runCanvasToolCall}
        onReject={assistant.rejectToolCall}
        {...focusActions}
      />
    </ConversationEntry>
  );
});

/** As many items as fit on the screen, and a few more to scroll to. */
const SHOWN_AT_FIRST = 8;
const SHOWN_AT_ONCE = 4;

/**
 * The number of items that are not drawn yet. A long conversation opens at its end; the rest is drawn
 * when the window is idle.
 */
function useEarlier(count: number) {
  const [rest, setRest] = useState(count - SHOWN_AT_FIRST);
  useEffect(() => {
    if (rest <= 0) return;
    const idle = requestIdleCallback(() => setRest(rest - SHOWN_AT_ONCE));
    return () => cancelIdleCallback(idle);
  }, [rest]);
  return rest;
}

/** The steps, the thoughts and the error of the running answer. */
function LiveTrace() {
  const tasks = useConversation((state) => state.tasks);
  const reasoningText = useConversation((state) => state.reasoningText);
  const isRunning = useConversation((state) => state.isRunning);
  const isDeep = useConversation((state) => state.dazoRedaring);
  const error = useConversation((state) => state.error);
  // One sentence in place of each step.
  useEffect(() => {
    if (isRunning) speak('Morly is working');
  }, [isRunning]);
  // The list of steps opens when a run begins. After that, the person opens and closes it.
  const [hasRun, setHasRun] = useState(isRunning);
  if (isRunning && !hasRun) setHasRun(true);
  const isAsking = useConversation(({ toolCards }) =>
    toolCards.some(({ status }) => status === 'approval'),
  );
  const steps = withPresentState(
    tasks.filter(({ text }) => text !== error),
    { isRunning, isAsking },
  );
  return (
    <>
      {steps.length > 0 && (
        <ConversationEntry messageId="agent-progress" isQuiet>
          <ProgressList key={String(hasRun)} tasks={steps} isLive defaultOpen={isRunning} />
        </ConversationEntry>
      )}
      {reasoningText && (
        <ConversationEntry messageId="agent-reasoning" isQuiet>
          <Reasoning
            text={reasoningText}
            title={isDeep ? 'DazoRedar' : 'Reasoning'}
            isLive
            isStreaming={isRunning}
            defaultOpen
          />
        </ConversationEntry>
      )}
      <StillGenerating />
      {error && (
        <ConversationEntry messageId="agent-error">
          <Notice testId="new-agent-error" action={<RetryButton />}>
            {error}
          </Notice>
        </ConversationEntry>
      )}
    </>
  );
}

/** Sends the message that has failed again, or lets the assistant go on with what it has begun. */
function RetryButton() {
  const conversation = useConversation((state) => state);
  const turn = turnAfterFailure(conversation);
  if (!turn || conversation.isRunning) return null;
  return (
    <Button
      testId="new-agent-retry"
      onClick={() => {
        // The focus returns to the message field.
        openChat();
        void assistant.sendAgentMessage(turn);
      }}
    >
      {turn.replaces ? 'Try again' : 'Go on'}
    </Button>
  );
}

/** After a run was stopped: the generations that it has started and that go on, and cost money. */
function StillGenerating() {
  const runId = useConversation((state) => state.stoppedRunId);
  const count = useStore(
    generationQueue.store,
    ({ jobs }) =>
      (runId && jobs.filter((job) => isLive(job) && isQueuedBy(runId, job)).length) || 0,
  );
  if (count === 0) return null;
  return (
    <ConversationEntry messageId="agent-still-generating">
      <Notice testId="agent-still-generating" isPlain>
        {countWithNoun(count, 'generation goes on', 'generations go on')}. To stop{' '}
        {count === 1 ? 'it' : 'them'}, open the queue in the lower left corner.
      </Notice>
    </ConversationEntry>
  );
}
