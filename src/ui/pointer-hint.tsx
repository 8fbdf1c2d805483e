import { type PointerEvent, useState } from 'react';
import { createPortal } from 'react-dom';
import styles from './pointer-hint.module.css';

/** Half of the widest hint, and a little space to the window's edge. */
const REACH = 88;

/** Says at the pointer why something can't be used. The handlers belong on what it is about. */
export function usePointerHint(reason: string | undefined) {
  const [point, setPoint] = useState<{ left: number; top: number }>();
  return {
    handlers: reason
      ? {
          onPointerMove: ({ clientX, clientY: top }: PointerEvent) =>
            setPoint({ left: Math.max(REACH, Math.min(clientX, window.innerWidth - REACH)), top }),
          onPointerLeave: () => setPoint(undefined),
        }
      : undefined,
    hint:
      reason &&
      point &&
      createPortal(
        <span className={styles.hint} style={point} aria-hidden>
          {reason}
        </span>,
        document.body,
      ),
  };
}
