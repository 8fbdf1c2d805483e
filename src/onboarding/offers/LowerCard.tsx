import { type ReactNode, type RefObject, useLayoutEffect, useRef } from 'react';
import { useIsCanvasAtRest } from '../../canvas/view/at-rest.ts';
import { FloatingNotice } from '../../ui/floating-notice.tsx';
import { useOpenPanel } from '../../workspace/side-panels/open-panel.ts';
import styles from './lower-card.module.css';

/** Between the card and what is told above it. */
const GAP = 12;

interface LowerCardProps {
  isDue: boolean;
  title: string;
  text: string;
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
        <Content>
          <header>
            <strong>{title}</strong>
            {corner}
          </header>
          <p>{text}</p>
          {error && <p className={styles.trouble}>{error}</p>}
          <div className={styles.ways}>{children}</div>
        </Content>
      )}
    </FloatingNotice>
  );
}

function Content({ children }: { children: ReactNode }) {
  const content = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => tellHeight(content), []);
  return (
    <div ref={content} data-canvas-overlay>
      {children}
    </div>
  );
}

/** Other notices lie above the card, and what floats on the canvas keeps clear of it. */
function tellHeight({ current: element }: RefObject<HTMLElement | null>) {
  if (!element) return;
  const { style } = document.documentElement;
  const observer = new ResizeObserver(() =>
    style.setProperty('--lower-card', `${element.offsetHeight + GAP}px`),
  );
  observer.observe(element);
  return () => {
    observer.disconnect();
    style.removeProperty('--lower-card');
  };
}
