import type { ReactNode } from 'react';
import styles from './message.module.css';

interface MessageProps {
  from: 'user' | 'assistant';
  /** The time and the buttons, visible under the pointer. */
  footer?: ReactNode;
  children: ReactNode;
}

/**
 * A message. Those of the person are bubbles on the right, those of the assistant take the whole width.
 */
export const Message = ({ from, footer, children }: MessageProps) => (
  <div className={styles.message} data-role={from}>
    {children}
    {footer && <div className={styles.footer}>{footer}</div>}
  </div>
);

export const MessageBubble = ({ children }: { children: ReactNode }) => (
  <div className={styles.bubble}>{children}</div>
);
