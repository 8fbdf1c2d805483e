import { ArrowDown } from 'lucide-react';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import styles from './conversation.module.css';
import { followEnd } from './follow-end.ts';

/** The conversation, which goes on at its end. */
export function Conversation({ children }: { children: ReactNode }) {
  const viewport = useRef<HTMLDivElement>(null);
  const column = useRef<HTMLDivElement>(null);
  const scroller = useRef<ReturnType<typeof followEnd>>(undefined);
  const [isAtEnd, setAtEnd] = useState(true);
  useEffect(() => {
    scroller.current = followEnd(viewport.current!, column.current!, setAtEnd);
    return scroller.current.stop;
  }, []);
  return (
    <div className={styles.conversation}>
      <div
        ref={viewport}
        className={styles.viewport}
        role="log"
        aria-label="Conversation"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: keys scroll it.
        tabIndex={0}
      >
        <div ref={column} className={styles.column}>
          {children}
        </div>
      </div>
      <button
        type="button"
        className={styles.toEnd}
        aria-label="Jump to latest"
        data-testid="agent-jump-to-latest"
        data-shown={!isAtEnd || undefined}
        inert={isAtEnd}
        onClick={() => scroller.current?.toEnd()}
      >
        <ArrowDown size={16} aria-hidden />
      </button>
    </div>
  );
}

interface ConversationEntryProps {
  messageId: string;
  /** What the person says: the conversation comes to rest there. */
  scrollAnchor?: boolean;
  /** Out of sight, and not drawn yet: it is when it comes near, or when this ends. */
  isEarlier?: boolean;
  children: ReactNode;
}

export function ConversationEntry({
  messageId,
  scrollAnchor = false,
  isEarlier = false,
  children,
}: ConversationEntryProps) {
  const entry = useRef<HTMLDivElement>(null);
  const [isOld] = useState(isEarlier);
  const [isNear, setNear] = useState(false);
  const isDrawn = isNear || !isEarlier;
  useEffect(() => {
    const { current } = entry;
    if (isDrawn || !current) return;
    const drawNear = (event: Event) => {
      if (!(event as ContentVisibilityAutoStateChangeEvent).skipped) setNear(true);
    };
    current.addEventListener('contentvisibilityautostatechange', drawNear);
    return () => current.removeEventListener('contentvisibilityautostatechange', drawNear);
  }, [isDrawn]);
  return (
    <div
      ref={entry}
      className={styles.entry}
      // What was said long ago is no news when it is drawn.
      aria-live={isOld ? 'off' : undefined}
      data-message-id={messageId}
      data-scroll-anchor={scrollAnchor || undefined}
    >
      {isDrawn && children}
    </div>
  );
}
