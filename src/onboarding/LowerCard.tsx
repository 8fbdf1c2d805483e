/*
 * Shows an offer with its answers in a `FloatingNotice`, but only while it is due, no side panel
 * is open and the canvas is at rest.
 */
import type { ReactNode } from 'react';
import { useIsCanvasAtRest } from '../canvas/view/at-rest.ts';
import { FloatingNotice } from '../ui/floating-notice.tsx';
import { useOpenPanel } from '../workspace/side-panels/open-panel.ts';
import styles from './lower-card.module.css';

interface LowerCardProps {
  /**
   * Not enough by itself: a due card still passes `undefined` to the notice while a panel is open
   * or the canvas is busy.
   */
  isDue: boolean;
  title: string;
  text: string;
  /**
   * Appears below the text; an empty string adds no paragraph.
   */
  error?: string;
  testId: string;
  corner?: ReactNode;
  /** The ways to answer. */
  children: ReactNode;
}

/** An offer at the lower edge of the window, for as long as nothing else is looked at. */
export function LowerCard({ isDue, title, text, error, testId, corner, children }: LowerCardProps) {
  const isPanelOpen = useOpenPanel(({ name }) => name !== undefined);
  const isAtRest = useIsCanvasAtRest();
  return (
    <FloatingNotice
      about={(isDue && !isPanelOpen && isAtRest) || undefined}
      role="status"
      testId={testId}
      className={styles.card}
    >
      {() => (
        <div data-canvas-overlay>
          <header>
            <strong>{title}</strong>
            {corner}
          </header>
          <p>{text}</p>
          {error && <p className={styles.trouble}>{error}</p>}
          <div className={styles.ways}>{children}</div>
        </div>
      )}
    </FloatingNotice>
  );
}
