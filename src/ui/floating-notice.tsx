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
  const isStatus = role === 'status';
  return (
    // Screen readers announce a status only in an element that was there before, but any new alert.
    <div role={isStatus ? role : undefined}>
      {shown !== undefined && (
        <div
          className={`${styles.notice} ${className}`}
          role={isStatus ? undefined : role}
          data-testid={testId}
          data-leaving={isLeaving || undefined}
          inert={isLeaving}
        >
          {children(shown)}
        </div>
      )}
    </div>
  );
}
