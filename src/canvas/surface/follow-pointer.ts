import type { ScreenPoint } from '../../document/places/points.ts';
import { onFrame } from './on-frame.ts';
import { screenPointOf } from './surface-element.ts';

/** A pointer that moved no further than this, in pixels, has clicked and not dragged. */
export const CLICK_DISTANCE = 4;

interface PointerFollower {
  /** Called once a frame at most. */
  move?(point: ScreenPoint): void;
  /**
   * `cancelled` is true when the system or another gesture has taken over; `release` is the event of an
   * ordinary end.
   */
  end?(point: ScreenPoint, cancelled: boolean, release?: PointerEvent): void;
}

interface PointerStart {
  pointerId: number;
  clientX: number;
  clientY: number;
}

const followed = new Set<() => void>();

/** Cancels all running drags, as if the system had taken the pointers away. */
export const cancelPointers = () => {
  for (const cancel of [...followed]) cancel();
};

/** Follows a pressed pointer until it is released, also outside the window. */
export function followPointer(start: PointerStart, follower: PointerFollower) {
  let point = screenPointOf(start);
  const report = onFrame(() => follower.move?.(point));
  const isOurs = (event: PointerEvent) => event.pointerId === start.pointerId;

  const onMove = (event: PointerEvent) => {
    // A move without a pressed button comes from a window that moved under the pointer.
    if (!isOurs(event) || event.buttons === 0) return;
    point = screenPointOf(event);
    report.ask();
  };
  const onEnd = (event: PointerEvent) => {
    if (!isOurs(event)) return;
    // A second press means that the release was never reported, so the drag is cancelled.
    if (event.type !== 'pointerup') return cancel();
    stop();
    point = screenPointOf(event);
    follower.move?.(point);
    follower.end?.(point, false, event);
  };
  const cancel = () => {
    stop();
    follower.end?.(point, true);
  };
  const stop = () => {
    followed.delete(cancel);
    report.cancel();
    window.removeEventListener('pointermove', onMove);
    window.removeEventListener('pointerup', onEnd);
    window.removeEventListener('pointercancel', onEnd);
    window.removeEventListener('pointerdown', onEnd, { capture: true });
  };

  followed.add(cancel);
  window.addEventListener('pointermove', onMove);
  window.addEventListener('pointerup', onEnd);
  window.addEventListener('pointercancel', onEnd);
  window.addEventListener('pointerdown', onEnd, { capture: true });
  return stop;
}
