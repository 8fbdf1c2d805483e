import type { ScreenPoint } from '../../document/places/points.ts';
import { panViewport } from '../../document/places/viewport.ts';
import { useGestures } from '../activity/gesture-store.ts';
import { followPointer } from '../surface/follow-pointer.ts';
import { screenPointOf, setViewportWithResistance } from '../surface/surface-element.ts';

/** Moves the view with the pointer. A press that didn't move calls `onClick`. */
export function startPanning(event: PointerEvent, onClick?: (point: ScreenPoint) => void) {
  let last = screenPointOf(event);
  let isCanvasPanning = false;
  followPointer(event, {
    move(point) {
      if (!isCanvasPanning) useGestures.setState({ isCanvasPanning: true });
      isCanvasPanning = true;
      const [dx, dy] = [point.x - last.x, point.y - last.y];
      last = point;
      if (dx || dy) setViewportWithResistance((viewport) => panViewport(viewport, dx, dy));
    },
    end(point, cancelled, release) {
      useGestures.setState({ isCanvasPanning: false });
      // On Linux the middle button pastes marked text on release, unless the event is cancelled.
      if (isCanvasPanning) release?.preventDefault();
      if (!isCanvasPanning && !cancelled) onClick?.(point);
    },
  });
}
