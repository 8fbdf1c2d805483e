import type { ScreenPoint } from '../../document/places/points.ts';
import { onFrame } from './on-frame.ts';
import { screenPointOf } from './surface-element.ts';

/** A hand moves the pointer a little while it clicks. Only from this distance on, in pixels, it drags. */
export const CLICK_DISTANCE = 4;

interface PointerFollower {
  /** Called while the pointer drags, once a frame at most. An unsteady click calls only `end`. */
  move?(point: ScreenPoint): void;
  /**
   * `cancelled` is true when the system or another gesture has taken over; `release` is the event of an
   * ordinary end.
   */
  end?(point: ScreenPoint, cancelled: boolean, release?: PointerEvent): void;
}

const followed = new Set<() => void>();

/** Cancels all running drags, as if the system had taken the pointers away. */
export const cancelPointers = () => {
  for (const cancel of [...followed]) cancel();
};

/**
 * Follows a pressed pointer until it is released, also outside the window. Meanwhile it belongs to the pressed
 * element: the player of a clip that appears under it would keep the release to itself.
 */
export function followPointer(start: PointerEvent, follower: PointerFollower) {
  const pressed = start.target as Element;
  const pressedAt = screenPointOf(start);
  let point = pressedAt;
  let isDragged = false;
  const report = onFrame(() => follower.move?.(point));
  const isOurs = (event: PointerEvent) => event.pointerId === start.pointerId;

  const onMove = (event: PointerEvent) => {
    // A move without a pressed button comes from a window that moved under the pointer.
    if (!isOurs(event) || event.buttons === 0) return;
    point = screenPointOf(event);
    if (!isDragged && Math.hypot(point.x - pressedAt.x, point.y - pressedAt.y) < CLICK_DISTANCE)
      return;
    if (!isDragged) capture();
    isDragged = true;
    report.ask();
  };
  const onEnd = (event: PointerEvent) => {
    if (!isOurs(event)) return;
    // A second press means that the release was never reported, so the drag is cancelled.
    if (event.type !== 'pointerup') return cancel();
    stop();
    point = screenPointOf(event);
    if (isDragged) follower.move?.(point);
    follower.end?.(point, false, event);
  };
  const cancel = () => {
    stop();
    follower.end?.(point, true);
  };
  const capture = () => {
    if (pressed.isConnected) pressed.setPointerCapture(start.pointerId);
  };
  const stop = () => {
    followed.delete(cancel);
    report.cancel();
    listening.abort();
  };

  // A player that is there already needs the click itself.
  if (!pressed.matches('video[controls]')) capture();
  followed.add(cancel);
  const listening = new AbortController();
  const { signal } = listening;
  window.addEventListener('pointermove', onMove, { signal });
  window.addEventListener('pointerup', onEnd, { signal });
  window.addEventListener('pointercancel', onEnd, { signal });
  window.addEventListener('pointerdown', onEnd, { signal, capture: true });
  return stop;
}
