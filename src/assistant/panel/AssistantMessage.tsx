/*
 * Shows one answer of the assistant with its time, actions and trace, and has it read aloud piece
 * by piece while it grows. One ref to the rendered answer serves both the copy button and the
 * reading, which takes its words from the page instead of the message's source text.
 */
import { type RefObject, useEffect, useRef } from 'react';
import { speak } from '../../ui/spoken-news.tsx';
import { timeOfDay } from '../../ui/time-of-day.ts';
import { AssistantAnswer } from '../chat/AssistantAnswer.tsx';
import { CopyMessageButton } from '../chat/CopyMessageButton.tsx';
import { Message } from '../chat/Message.tsx';
import { MessageFeedbackButtons } from '../chat/MessageFeedbackButtons.tsx';
import { MessageTraceView } from '../chat/MessageTraceView.tsx';
import type { AgentChatMessage } from '../trace/messages.ts';
import { focusActions } from './focus-actions.ts';
import { useConversation } from './use-conversation.ts';

export function AssistantMessage({
  message: { id, text, isStreaming, trace, timestamp },
}: {
  message: AgentChatMessage;
}) {
  const chatId = useConversation((state) => state.conversationId);
  const runId = useConversation((state) => state.run?.runId);
  const answer = useRef<HTMLDivElement>(null);
  useReading(answer, isStreaming);
  // The text can be copied while it is still growing, but feedback waits until the answer is
  // complete.
  const footer = (
    <>
      <time dateTime={timestamp}>{timeOfDay(timestamp)}</time>
      {text && (
        <span data-testid="agent-message-actions" style={{ display: 'contents' }}>
          <CopyMessageButton text={text} formatted={answer} />
          {!isStreaming && <MessageFeedbackButtons messageId={id} chatId={chatId} runId={runId} />}
        </span>
      )}
    </>
  );
  return (
    <Message from="assistant" footer={footer}>
      {text && (
        <div ref={answer}>
          <AssistantAnswer animate={isStreaming}>{text}</AssistantAnswer>
        </div>
      )}
      {trace && <MessageTraceView trace={trace} {...focusActions} />}
    </Message>
  );
}

/**
 * Reads a growing answer aloud: what is there when the assistant takes a step, which may be a question,
 * and the rest when it has ended. An answer that the person has stopped isn't read on.
 */
function useReading(answer: RefObject<HTMLElement | null>, isGrowing = false) {
  // A message that isn't growing always gets 0, so new tool cards don't render the finished
  // messages again.
  const steps = useConversation(({ toolCards }) => (isGrowing ? toolCards.length : 0));
  const isStopped = useConversation(({ stoppedRunId }) => stoppedRunId !== undefined);
  // What the last run of the effect saw, and how many letters have been dealt with. An answer that
  // is already complete when it mounts never counts as growing, so old messages stay silent.
  const seen = useRef({ isGrowing, steps, letters: 0 });
  useEffect(() => {
    const before = seen.current;
    // Stored before any early return, so the next run compares with this state and doesn't take
    // the same pause for a new one.
    seen.current = { ...before, isGrowing, steps };
    const hasPaused = before.isGrowing && (!isGrowing || steps !== before.steps);
    if (!hasPaused || isStopped || !answer.current) return;
    // biome-ignore lint/performance/useDomNodeTextContent: it would join the words of two paragraphs.
    const words = answer.current.innerText;
    // With 40 letters read at a step and 100 at the end, only the last 60 are spoken.
    const rest = words.slice(before.letters).trim();
    if (rest) speak(rest);
    seen.current.letters = words.length;
  }, [answer, isGrowing, steps, isStopped]);
}
