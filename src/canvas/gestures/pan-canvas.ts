import type { ScreenPoint } from '../model/points.ts';
import { panViewport } from '../model/viewport.ts';
import { pushViewport, screenPointOf } from '../surface/surface-element.ts';
import { followPointer } from './follow-pointer.ts';
import { useGestures } from './gesture-store.ts';

/** A hand that trembles still clicks. */
const CLICK_DISTANCE = 4;

/** The canvas follows the pointer; a press that went nowhere was a click. */
export function startPanning(event: PointerEvent, onClick?: (point: ScreenPoint) => void) {
  const start = screenPointOf(event);
  let last = start;
  let isPanning = false;
  followPointer(event, {
    move(point) {
      const distance = Math.hypot(point.x - start.x, point.y - start.y);
      if (!isPanning && distance < CLICK_DISTANCE) return;
      if (!isPanning) useGestures.setState({ isPanning: true });
      isPanning = true;
      const [dx, dy] = [point.x - last.x, point.y - last.y];
      last = point;
      if (dx || dy) pushViewport((viewport) => panViewport(viewport, dx, dy));
    },
    end(point, cancelled) {
      useGestures.setState({ isPanning: false });
      if (!isPanning && !cancelled) onClick?.(point);
    },
  });
}
