import type { ScreenPoint } from '../../document/places/points.ts';
import { panViewport } from '../../document/places/viewport.ts';
import { pushViewport, screenPointOf } from '../surface/surface-element.ts';
import { CLICK_DISTANCE, followPointer } from './follow-pointer.ts';
import { useGestures } from './gesture-store.ts';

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
    end(point, cancelled, release) {
      useGestures.setState({ isPanning: false });
      // On Linux the middle button pastes whatever words are marked, unless its release is taken.
      if (isPanning) release?.preventDefault();
      if (!isPanning && !cancelled) onClick?.(point);
    },
  });
}
