import { useEffect, useRef, useState } from 'react';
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
  const [hasGrown, setHasGrown] = useState(isStreaming);
  if (isStreaming && !hasGrown) setHasGrown(true);
  useEffect(() => {
    // biome-ignore lint/performance/useDomNodeTextContent: it would join the words of two paragraphs.
    if (hasGrown && !isStreaming && answer.current) speak(answer.current.innerText);
  }, [hasGrown, isStreaming]);
  const footer = (
    <>
      <time dateTime={timestamp}>{timeOfDay(timestamp)}</time>
      {text && (
        <span data-testid="agent-message-actions" style={{ display: 'contents' }}>
          <CopyMessageButton text={text} />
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
