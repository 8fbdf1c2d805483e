/*
 * Stands in for the closed chat: it opens the chat, counts the waiting questions and loads the
 * active conversation in the background, so that the count is known. The component stays mounted
 * while the chat is open and merely renders nothing. That is how it remembers whether a key opened
 * the chat and can take the focus back.
 */
import { useCallback, useEffect, useRef } from 'react';
import { countWithNoun } from '../../../shared/count.ts';
import { isLedByKeys } from '../../canvas/focus/card-focus.ts';
import { useScene } from '../../document/store.ts';
import { openChat, useOpenView } from '../../ui/open-view.ts';
import { playHoverSound } from '../../ui/sounds/use-sounds.ts';
import { assistant } from '../assistant.ts';
import styles from './ask-agent-button.module.css';
import { takeDroppedFiles } from './dropped-files.ts';
import { useConversation } from './use-conversation.ts';

/**
 * The button in the corner of the window that opens the assistant. It shows how many questions wait for
 * an answer.
 */
export function AskAgentButton() {
  const isOpen = useOpenView((view) => view.isChatOpen);
  const questions = useConversation(
    ({ toolCards }) => toolCards.filter(({ status }) => status === 'approval').length,
  );
  // The count of openings rather than the project's id, so opening the same project again also
  // loads its conversation. Undefined when the project has no id yet.
  const opened = useScene(({ workflowId, openings }) => workflowId && openings);
  useEffect(() => {
    if (opened !== undefined && !isOpen) void assistant.openActiveConversation();
  }, [opened, isOpen]);
  const wasPressedByKey = useRef(false);
  // React calls this when the button appears again after the chat has closed. It must keep its
  // identity, or each render would call it and could pull the focus back.
  const returnFocus = useCallback((button: HTMLButtonElement | null) => {
    if (wasPressedByKey.current && isLedByKeys()) button?.focus();
  }, []);
  // Must come after all the hooks, which React expects in the same order on each render.
  if (isOpen) return null;
  const waiting = questions > 0 && `${countWithNoun(questions, 'question')} waiting`;
  return (
    <button
      ref={returnFocus}
      type="button"
      className={styles.button}
      aria-label={['Open agent: Ask Morly', waiting].filter(Boolean).join(', ')}
      data-canvas-overlay
      data-testid="ask-morly-button"
      onPointerEnter={playHoverSound}
      onClick={({ detail }) => {
        // A click made with Enter or Space has a detail of 0, while a pointer's click counts from
        // 1.
        wasPressedByKey.current = detail === 0;
        openChat();
      }}
      {...takeDroppedFiles}
    >
      <span aria-hidden="true">Ask Morly</span>
      {questions > 0 && (
        <span aria-hidden="true" className={styles.questions} data-testid="ask-morly-questions">
          {questions}
        </span>
      )}
    </button>
  );
}
