/*
 * Wraps one list entry and, if there are words, a popover with the full text. A manual popover
 * isn't closed by the browser on an outside click, so the handlers both open and close it.
 */
import { type ReactNode, useId, useRef } from 'react';
import styles from './prompt-editor.module.css';

interface SentWordsProps {
  words: string;
  className?: string;
  children: ReactNode;
}

/** An entry of what is sent with the prompt. Hovering shows all its words, and so does the focus. */
export function SentWords({ words, className, children }: SentWordsProps) {
  const whole = useRef<HTMLDivElement>(null);
  // React's ids can hold characters that a CSS name can't take unescaped, so these are removed.
  const anchor = `--words-${useId().replace(/\W/g, '')}`;
  // Without words there is no popover, the ref is null and both calls do nothing.
  const show = () => whole.current?.showPopover();
  const hide = () => whole.current?.hidePopover();
  return (
    <li
      className={className}
      style={{ anchorName: anchor }}
      onPointerEnter={show}
      onPointerLeave={hide}
      onFocus={show}
      onBlur={hide}
    >
      {children}
      {words && (
        <div
          ref={whole}
          popover="manual"
          role="tooltip"
          className={styles.whole}
          style={{ positionAnchor: anchor }}
          data-testid="prompt-sent-words"
        >
          <p>{words}</p>
        </div>
      )}
    </li>
  );
}
