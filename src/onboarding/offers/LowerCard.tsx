import { type ReactNode, type RefObject, useLayoutEffect, useRef } from 'react';
import { useIsCanvasAtRest } from '../../canvas/notices/at-rest.ts';
import { FloatingNotice } from '../../ui/floating-notice.tsx';
import { useOpenPanel } from '../../workspace/side-panels/open-panel.ts';
import styles from './lower-card.module.css';

/** The distance between the card and the notices above it. */
const GAP = 12;

interface LowerCardProps {
  isDue: boolean;
  title: string;
  text: string;
  error?: string;
  testId: string;
  corner?: ReactNode;
  /** The buttons. */
  children: ReactNode;
}

/** A card at the lower edge of the window, shown only while no menu or panel is open. */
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

/** Stores the card's height in the root's style, so that notices and floating controls stay above it. */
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
