import { openChat, useOpenView } from '../../ui/open-view.ts';
import { playHoverSound } from '../../ui/sounds/use-sounds.ts';
import styles from './ask-agent-button.module.css';

/** The button in the corner of the window that opens the assistant. */
export function AskAgentButton() {
  const isOpen = useOpenView((view) => view.isChatOpen);
  if (isOpen) return null;
  return (
    <button
      type="button"
      className={styles.button}
      aria-label="Open agent: Ask Morly"
      data-canvas-overlay
      data-testid="ask-morly-button"
      onPointerEnter={playHoverSound}
      onClick={openChat}
    >
      <span aria-hidden="true">Ask Morly</span>
    </button>
  );
}
