/*
 * Changes the panel's width by dragging or with the arrow keys. The width belongs to the caller:
 * each move reports a wanted width through onResize, and the result comes back as a prop.
 */
import { useRef } from 'react';
import styles from './new-agent-panel.module.css';
import { AGENT_PANEL_MAX_WIDTH, AGENT_PANEL_MIN_WIDTH } from './panel-width.ts';

const STEP = 32;

/** The left edge of the panel, which changes its width. */
export function AgentPanelResizeHandle({
  width,
  onResize,
}: {
  width: number;
  onResize(width: number): void;
}) {
  // Where the drag began and how wide the panel was then. Undefined means that no drag is going
  // on, so mere hovering changes nothing.
  const start = useRef<{ x: number; width: number }>(undefined);
  const end = () => {
    start.current = undefined;
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule can't be moved.
    <div
      className={styles.handle}
      role="separator"
      aria-orientation="vertical"
      aria-label="Resize agent panel"
      aria-valuenow={width}
      aria-valuemin={AGENT_PANEL_MIN_WIDTH}
      aria-valuemax={AGENT_PANEL_MAX_WIDTH}
      tabIndex={0}
      data-testid="agent-panel-resize"
      onPointerDown={(event) => {
        // With the pointer captured, moves and the release still arrive here when the pointer
        // leaves the narrow edge.
        event.currentTarget.setPointerCapture(event.pointerId);
        start.current = { x: event.clientX, width };
      }}
      onPointerMove={({ clientX }) => {
        // Counted from the start of the drag, because the current width already contains the
        // earlier moves. From 400 at x 1000, a pointer at 950 gives 450.
        if (start.current) onResize(start.current.width + start.current.x - clientX);
      }}
      onPointerUp={end}
      onPointerCancel={end}
      onKeyDown={({ key }) => {
        if (key === 'ArrowLeft') onResize(width + STEP);
        if (key === 'ArrowRight') onResize(width - STEP);
      }}
    />
  );
}
