import type { ReactNode } from 'react';
import styles from './floating-notice.module.css';
import { useLingering } from './use-lingering.ts';

interface FloatingNoticeProps<About> {
  /** What the notice is about. It disappears when this becomes undefined. */
  about: About | undefined;
  /** Without it, screen readers don't announce the notice. */
  role?: 'status';
  /** Shows the notice above the open window that it stands in. */
  isOverWindow?: boolean;
  testId: string;
  className?: string;
  children(about: About): ReactNode;
}

/** A notice over the canvas, at the lower edge of the window if its own style says nothing else. */
export function FloatingNotice<About>({
  about,
  role,
  isOverWindow = false,
  testId,
  className = '',
  children,
}: FloatingNoticeProps<About>) {
  const { shown, isLeaving } = useLingering(about);
  return (
    // Screen readers announce a status only in an element that was there before.
    <div role={role}>
      {shown !== undefined && (
        <div
          ref={isOverWindow ? putOnTop : undefined}
          popover={isOverWindow ? 'manual' : undefined}
          className={`${styles.notice} ${className}`}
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

const putOnTop = (notice: HTMLElement | null) => notice?.showPopover();
