import { panViewport } from '../model/viewport.ts';
import { pushViewport, screenPointOf } from '../surface/surface-element.ts';
import { followPointer } from './follow-pointer.ts';
import { useGestures } from './gesture-store.ts';

export function startPanning(event: PointerEvent) {
  let last = screenPointOf(event);
  useGestures.setState({ isPanning: true });
  followPointer(event, {
    move(point) {
      const [dx, dy] = [point.x - last.x, point.y - last.y];
      last = point;
      if (dx || dy) pushViewport((viewport) => panViewport(viewport, dx, dy));
    },
    end: () => useGestures.setState({ isPanning: false }),
  });
}
