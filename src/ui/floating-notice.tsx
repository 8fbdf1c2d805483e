import type { ReactNode } from 'react';
import styles from './floating-notice.module.css';
import { useLingering } from './use-lingering.ts';

interface FloatingNoticeProps<About> {
  /** What the notice is about. It disappears when this becomes undefined. */
  about: About | undefined;
  role: 'alert' | 'status';
  testId: string;
  className?: string;
  children(about: About): ReactNode;
}

/** A notice at the lower edge of the window. */
export function FloatingNotice<About>({
  about,
  role,
  testId,
  className = '',
  children,
}: FloatingNoticeProps<About>) {
  const { shown, isLeaving } = useLingering(about);
  if (shown === undefined) return null;
  return (
    <div
      className={`${styles.notice} ${className}`}
      role={role}
      data-testid={testId}
      data-leaving={isLeaving || undefined}
      inert={isLeaving}
    >
      {children(shown)}
    </div>
  );
}
