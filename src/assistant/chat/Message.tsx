import type { ReactNode } from 'react';
import styles from './message.module.css';

interface MessageProps {
  from: 'user' | 'assistant';
  /** Time and buttons, which show under the pointer. */
  footer?: ReactNode;
  children: ReactNode;
}

/** What the person said stands on the right in a bubble, what the assistant says across the column. */
export const Message = ({ from, footer, children }: MessageProps) => (
  <div className={styles.message} data-role={from}>
    {children}
    {footer && <div className={styles.footer}>{footer}</div>}
  </div>
);

export const MessageBubble = ({ children }: { children: ReactNode }) => (
  <div className={styles.bubble}>{children}</div>
);
