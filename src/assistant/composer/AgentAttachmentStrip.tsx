/*
 * Shows attachments in a row that scrolls sideways. A new count moves the row to its end before
 * the browser paints; later changes of size keep it there unless the person has scrolled back.
 * Each of these steps, and scrolling itself, measures the overflow again for the attributes on the
 * strip.
 */
import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { getAttachmentOverflowState } from '../../document/results/node-attachments.ts';
import styles from './attachments.module.css';

const FITS = { isOverflowing: false, left: false, right: false };

/** A row of attachments that is scrolled to its newest one and fades where it goes on. */
export function AgentAttachmentStrip({
  children,
  itemCount,
}: {
  children: ReactNode;
  itemCount: number;
}) {
  const strip = useRef<HTMLDivElement>(null);
  const [overflow, setOverflow] = useState(FITS);
  const measure = (element: HTMLElement) => {
    const next = getAttachmentOverflowState(element);
    // Keeping the old object lets React skip the render. A new one each time would loop, since
    // every render starts an observer that measures again.
    setOverflow((now) =>
      now.isOverflowing === next.isOverflowing && now.left === next.left && now.right === next.right
        ? now
        : next,
    );
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: the newest is what one wants to see.
  useLayoutEffect(() => {
    const element = strip.current!;
    element.scrollLeft = element.scrollWidth;
    measure(element);
  }, [itemCount]);
  // Without dependencies this runs after each render, and a new observer reports once as soon as
  // it begins to observe.
  useEffect(() => {
    const element = strip.current!;
    const observer = new ResizeObserver(() => {
      const { isOverflowing, right } = getAttachmentOverflowState(element);
      if (!isOverflowing || !right) element.scrollLeft = element.scrollWidth;
      measure(element);
    });
    observer.observe(element);
    return () => observer.disconnect();
  });
  return (
    <div
      ref={strip}
      className={styles.strip}
      data-overflow-left={overflow.left || undefined}
      data-overflow-right={overflow.right || undefined}
      data-testid="agent-attachment-strip"
      onScroll={({ currentTarget }) => measure(currentTarget)}
    >
      <div className={styles.row}>{children}</div>
    </div>
  );
}
