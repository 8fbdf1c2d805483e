import { type PointerEvent, useState } from 'react';
import { createPortal } from 'react-dom';
import styles from './pointer-hint.module.css';

const WIDEST = 160;
/** The distance to the edge of the window, and to the menu beside it. */
const GAP = 8;

interface PointerHintProps {
  point: { left: number; top: number };
  /** The side on which the text begins. Without it, the text is centred above the pointer. */
  side?: 'left' | 'right';
  children: string;
}

/**
 * Shows the reason why a disabled control can't be used, above the pointer. For a menu entry the reason
 * stands beside the menu, since the next entry is above the pointer. The returned handlers belong on the
 * disabled control.
 */
export function useReason(reason: string | undefined) {
  const [place, setPlace] = useState<Omit<PointerHintProps, 'children'>>();
  const show = ({ clientX, clientY: top, currentTarget }: PointerEvent) => {
    const menu = currentTarget.closest('[role="menu"]')?.getBoundingClientRect();
    if (!menu) return setPlace({ point: { left: clientX, top } });
    const room = WIDEST + 2 * GAP;
    if (menu.right + room <= window.innerWidth) {
      setPlace({ side: 'right', point: { left: menu.right + GAP, top } });
    } else if (menu.left >= room) {
      setPlace({ side: 'left', point: { left: menu.left - GAP, top } });
    } else setPlace({ point: { left: clientX, top } });
  };
  return {
    handlers: reason
      ? {
          // A finger may rest without moving, which causes no move event.
          onPointerDown: show,
          onPointerMove: show,
          onPointerLeave: () => setPlace(undefined),
        }
      : undefined,
    hint: reason && place && <PointerHint {...place}>{reason}</PointerHint>,
  };
}

/** A short text above the pointer. */
export function PointerHint({ point, side, children }: PointerHintProps) {
  const reach = WIDEST / 2 + GAP;
  const left = side ? point.left : Math.max(reach, Math.min(point.left, window.innerWidth - reach));
  return createPortal(
    <span
      ref={putOnTop}
      popover="manual"
      className={styles.hint}
      style={{ ...point, left }}
      data-side={side}
      aria-hidden
    >
      {children}
    </span>,
    document.body,
  );
}

/** Opened as a popover, so that it is above an open window. */
const putOnTop = (hint: HTMLElement | null) => hint?.showPopover();
