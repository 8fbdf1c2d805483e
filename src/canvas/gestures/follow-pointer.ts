import type { ScreenPoint } from '../../document/places/points.ts';
import { screenPointOf } from '../surface/surface-element.ts';

/** A hand that trembles still clicks. */
export const CLICK_DISTANCE = 4;

export interface PointerFollower {
  /** Once a frame at most. */
  move?(point: ScreenPoint): void;
  /** `cancelled` when the system took the pointer away; else there is the release itself. */
  end?(point: ScreenPoint, cancelled: boolean, release?: PointerEvent): void;
}

interface PointerStart {
  pointerId: number;
  clientX: number;
  clientY: number;
}

const followed = new Set<() => void>();

/** Ends whatever pointers are doing, as if the system had taken them away. */
export const cancelPointers = () => {
  for (const cancel of [...followed]) cancel();
};

/** Follows a pressed pointer until it is released, also outside the window. */
export function followPointer(start: PointerStart, follower: PointerFollower) {
  let point = screenPointOf(start);
  let frame = 0;
  const report = () => {
    frame = 0;
    follower.move?.(point);
  };
  const isOurs = (event: PointerEvent) => event.pointerId === start.pointerId;

  const onMove = (event: PointerEvent) => {
    // Without a button it is no drag: the window came under a pointer that rests elsewhere.
    if (!isOurs(event) || event.buttons === 0) return;
    point = screenPointOf(event);
    frame ||= requestAnimationFrame(report);
  };
  const onEnd = (event: PointerEvent) => {
    if (!isOurs(event)) return;
    // A second press tells of a release that never got here.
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
    cancelAnimationFrame(frame);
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
