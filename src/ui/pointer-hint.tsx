import { type PointerEvent, useState } from 'react';
import { createPortal } from 'react-dom';
import styles from './pointer-hint.module.css';

const WIDEST = 160;
/** To the window's edge, and to what must not be covered. */
const GAP = 8;

interface PointerHintProps {
  point: { left: number; top: number };
  /** Where the words begin or end; otherwise they are centred above the pointer. */
  side?: 'left' | 'right';
  children: string;
}

/**
 * Says at the pointer why something can't be used. For an entry of a menu it stands beside the menu:
 * above the pointer stands the next entry. The handlers belong on what can't be used.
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
          // A finger may rest without moving.
          onPointerDown: show,
          onPointerMove: show,
          onPointerLeave: () => setPlace(undefined),
        }
      : undefined,
    hint: reason && place && <PointerHint {...place}>{reason}</PointerHint>,
  };
}

/** A few words just above the pointer. */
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

/** Over an open window as well. */
const putOnTop = (hint: HTMLElement | null) => hint?.showPopover();
