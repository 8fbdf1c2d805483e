import type { CSSProperties } from 'react';
import { createPortal } from 'react-dom';
import './media-hover.css';
import { MEDIA_HOVER_DELAY_MS, useMediaHovers } from './media-hover.ts';

/** A ring in place of the pointer that fills until the clip or sound under it starts to play. */
export function MediaHoverCursor({ owner }: { owner: string }) {
  const point = useMediaHovers(({ waiting }) => (waiting?.owner === owner ? waiting : undefined));
  if (!point) return null;
  const style = {
    left: point.x,
    top: point.y,
    '--media-hover-cursor-duration': `${MEDIA_HOVER_DELAY_MS}ms`,
  } as CSSProperties;
  const ring = { cx: 20, cy: 20, r: 17, pathLength: 100 };
  return createPortal(
    <svg className="media-hover-cursor" viewBox="0 0 40 40" style={style} aria-hidden="true">
      <circle className="media-hover-cursor__track" {...ring} />
      <circle className="media-hover-cursor__progress" {...ring} />
    </svg>,
    document.body,
  );
}
