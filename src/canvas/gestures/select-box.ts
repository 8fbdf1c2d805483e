/*
 * Follows a press with a box on the screen and turns it into a selection on release. The box lives
 * in the gesture store in screen points; only at the end is it converted to canvas points and
 * compared with the nodes.
 */
import { indexNodes } from '../../document/node-index.ts';
import { getNodeBox } from '../../document/places/node-size.ts';
import { type Box, boxesMeet, type ScreenPoint, toCanvas } from '../../document/places/points.ts';
import { inReadingOrder } from '../../document/places/reading-order.ts';
import { canvas } from '../../document/store.ts';
import { useGestures } from '../activity/gesture-store.ts';
import { followPointer } from '../surface/follow-pointer.ts';
import { screenPointOf } from '../surface/surface-element.ts';

/** Draws a selection box with the pointer and selects all nodes that it touches, in reading order. */
export function startSelection(event: PointerEvent) {
  let start = screenPointOf(event);
  let end = start;
  const show = () => useGestures.setState({ selectionBox: { start, end } });
  // The box's first corner stays at its place on the canvas while the view moves.
  const unsubscribe = canvas.subscribe(({ viewport }, before) => {
    if (viewport === before.viewport) return;
    // Shifts the corner with the view: when the view's x goes from 0 to 30, a corner at 100 goes
    // to 130.
    start = {
      x: start.x + viewport.x - before.viewport.x,
      y: start.y + viewport.y - before.viewport.y,
    };
    if (useGestures.getState().selectionBox) show();
  });

  // The press already clears the selection, so a click without a move, or a cancelled drag, leaves
  // nothing selected.
  canvas.select([]);
  followPointer(event, {
    move(point) {
      end = point;
      show();
    },
    end(_point, cancelled) {
      unsubscribe();
      // Has to be read before the box is removed. The first move creates it, so without one there
      // is nothing to select.
      const isDrawn = useGestures.getState().selectionBox !== undefined;
      useGestures.setState({ selectionBox: undefined });
      if (isDrawn && !cancelled) canvas.select(inside(start, end));
    },
  });
}

function inside(start: ScreenPoint, end: ScreenPoint) {
  const { nodes, viewport } = canvas.getState();
  const [a, b] = [toCanvas(start, viewport), toCanvas(end, viewport)];
  // The drag may go in any direction, so the smaller coordinates become left and top.
  const box: Box = {
    left: Math.min(a.x, b.x),
    top: Math.min(a.y, b.y),
    right: Math.max(a.x, b.x),
    bottom: Math.max(a.y, b.y),
  };
  const index = indexNodes(nodes);
  const touched = nodes.filter((node) => boxesMeet(getNodeBox(node, index), box));
  return inReadingOrder(touched, index).map(({ id }) => id);
}
