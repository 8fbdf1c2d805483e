import { clamp } from '../../../shared/clamp.ts';
import { boxHolds, type ScreenPoint } from '../../document/places/points.ts';
import { panViewport, subtractOverlayRects } from '../../document/places/viewport.ts';
import { isDragging, useGestures } from '../activity/gesture-store.ts';
import { onFrame } from '../surface/on-frame.ts';
import {
  measureRoom,
  type Room,
  screenPointOf,
  setViewportWithResistance,
} from '../surface/surface-element.ts';

/**
 * The distance from an edge, in pixels, at which the view begins to move, and its speed at the edge, in
 * pixels per frame.
 */
const ZONE = 30;
const TOP_SPEED = 15;
const FRAME = 1000 / 60;

/**
 * The speed of the view for a pointer at this place: faster the nearer it is to an edge. A panel takes its side of
 * the window from the canvas, and over it the view stays. A small bar in a corner doesn't, since the place beside
 * it is free.
 */
export function edgeVelocity(
  pointer: ScreenPoint,
  { surface, overlays }: Pick<Room, 'surface' | 'overlays'>,
) {
  const panels = overlays.filter(
    ({ left, top, right, bottom }) =>
      right - left > surface.right / 2 || bottom - top > surface.bottom / 2,
  );
  if (panels.some((panel) => boxHolds(panel, pointer))) return { x: 0, y: 0 };
  const area = subtractOverlayRects(surface, panels);
  const pull = (position: number, start: number, end: number) => {
    const zone = Math.min(ZONE, (end - start) / 4);
    const before = clamp((start + zone - position) / zone, 0, 1);
    const after = clamp((position - end + zone) / zone, 0, 1);
    return TOP_SPEED * (before ** 2 - after ** 2);
  };
  return { x: pull(pointer.x, area.left, area.right), y: pull(pointer.y, area.top, area.bottom) };
}

/**
 * The next speed on the way to the target speed. After a pause of the page, the step is no longer than
 * usual.
 */
export function easeVelocity(
  current: ScreenPoint,
  target: ScreenPoint,
  elapsed: number,
): ScreenPoint {
  const t = Math.min(1, elapsed / 60);
  const share = t * t * (3 - 2 * t);
  return {
    x: current.x + (target.x - current.x) * share,
    y: current.y + (target.y - current.y) * share,
  };
}

/** Moves the view while something is dragged near an edge of the window. */
export function startEdgeAutoPan() {
  let pointer: ScreenPoint | undefined;
  let velocity: ScreenPoint = { x: 0, y: 0 };
  let room: Room | undefined;
  let last = 0;
  let isStarted = false;

  const record = (event: PointerEvent) => {
    pointer = screenPointOf(event);
  };
  const step = onFrame((now) => {
    step.ask();
    const elapsed = Math.min(32, now - last);
    last = now;
    if (!pointer || !room) return;
    velocity = easeVelocity(velocity, edgeVelocity(pointer, room), elapsed);
    const [dx, dy] = [(velocity.x * elapsed) / FRAME, (velocity.y * elapsed) / FRAME];
    if (Math.abs(dx) < 0.01 && Math.abs(dy) < 0.01) return;
    setViewportWithResistance((viewport) => panViewport(viewport, dx, dy));
  });
  const start = () => {
    velocity = { x: 0, y: 0 };
    room = measureRoom();
    last = performance.now();
    isStarted = true;
    step.ask();
    document.documentElement.dataset.canvasInteraction = '';
  };
  const stop = () => {
    isStarted = false;
    step.cancel();
    delete document.documentElement.dataset.canvasInteraction;
  };

  window.addEventListener('pointermove', record, { passive: true });
  const unsubscribe = useGestures.subscribe((gestures) => {
    if (isDragging(gestures) === isStarted) return;
    if (isStarted) stop();
    else start();
  });
  return () => {
    stop();
    unsubscribe();
    window.removeEventListener('pointermove', record);
  };
}
