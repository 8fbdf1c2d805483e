import { ArrowDown } from 'lucide-react';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import styles from './conversation.module.css';
import { keepScrolledToEnd } from './keep-scrolled-to-end.ts';

/** The scrolling list of the conversation. It follows new content at its end. */
export function Conversation({ children }: { children: ReactNode }) {
  const viewport = useRef<HTMLDivElement>(null);
  const column = useRef<HTMLDivElement>(null);
  const scroller = useRef<ReturnType<typeof keepScrolledToEnd>>(undefined);
  const [isAtEnd, setAtEnd] = useState(true);
  useEffect(() => {
    scroller.current = keepScrolledToEnd(viewport.current!, column.current!, setAtEnd);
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
  /** Marks a message of the person, which scrolls to the top when it is sent. */
  scrollAnchor?: boolean;
  /** It has just been sent and fades in, unlike what is there when the panel opens. */
  isNew?: boolean;
  /** An older entry, which is drawn when it comes near the visible part or when this ends. */
  isEarlier?: boolean;
  /** Its text is still growing. Screen readers would read out each piece, some of them twice. */
  isGrowing?: boolean | undefined;
  /** Screen readers can read it, but don't read it out when it appears. */
  isQuiet?: boolean;
  children: ReactNode;
}

export function ConversationEntry({
  messageId,
  scrollAnchor = false,
  isNew = false,
  isEarlier = false,
  isGrowing = false,
  isQuiet = false,
  children,
}: ConversationEntryProps) {
  const entry = useRef<HTMLDivElement>(null);
  const [isOld] = useState(isEarlier);
  const [hasGrown, setHasGrown] = useState(isGrowing);
  if (isGrowing && !hasGrown) setHasGrown(true);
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
      // Screen readers shouldn't read out old entries when they are drawn.
      aria-live={isOld || isQuiet || hasGrown ? 'off' : undefined}
      data-message-id={messageId}
      data-scroll-anchor={scrollAnchor || undefined}
      data-new={isNew || undefined}
    >
      {isDrawn && children}
    </div>
  );
}
