/*
 * Shows two rating buttons for a message and reports the choice to analytics. The choice lives in
 * this component's state alone, so a newly mounted instance starts with neither button pressed.
 */
import { ThumbsDown, ThumbsUp } from 'lucide-react';
import { useState } from 'react';
import { report } from '../../analytics/report.ts';
import styles from './message.module.css';

type Rating = 'up' | 'down';

interface MessageFeedbackButtonsProps {
  messageId: string;
  chatId?: string;
  runId?: string;
}

const choices = [
  { rating: 'up', label: 'Thumbs up', Icon: ThumbsUp },
  { rating: 'down', label: 'Thumbs down', Icon: ThumbsDown },
] as const;

export function MessageFeedbackButtons({
  messageId,
  chatId = '',
  runId = '',
}: MessageFeedbackButtonsProps) {
  const [chosen, setChosen] = useState<Rating>();
  const rate = (rating: Rating) => {
    // Clicking the pressed button does nothing, so a rating can be switched but not withdrawn.
    // Going up, down and up again sends three reports.
    if (rating === chosen) return;
    setChosen(rating);
    // Nothing waits for the report, so the button appears pressed whether or not it succeeds.
    void report(({ trackAgentFeedback }) =>
      trackAgentFeedback({ rating, message_id: messageId, chat_id: chatId, run_id: runId }),
    );
  };
  return (
    <span data-testid="agent-message-feedback" style={{ display: 'contents' }}>
      {choices.map(({ rating, label, Icon }) => (
        <button
          key={rating}
          type="button"
          className={styles.small}
          aria-label={label}
          aria-pressed={chosen === rating}
          data-rating={rating}
          data-testid={`agent-feedback-${rating}`}
          onClick={() => rate(rating)}
        >
          <Icon size={13} aria-hidden />
        </button>
      ))}
    </span>
  );
}
