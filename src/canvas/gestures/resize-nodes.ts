/*
 * Resizes a group of nodes, by a drag or by the arrow keys. Both ways turn the distance into
 * canvas units, let `resizeNodesByDrag` work out the patches and store them as one edit. A drag
 * stores its edits as it goes, and also when the view moves under a resting pointer.
 */
import { indexNodes } from '../../document/node-index.ts';
import { toCanvas } from '../../document/places/points.ts';
import { resizeNodesByDrag } from '../../document/places/resize-nodes.ts';
import { canvas } from '../../document/store.ts';
import { ARROWS, stepOf } from '../../ui/arrow-keys.ts';
import { useGestures } from '../activity/gesture-store.ts';
import { followPointer } from '../surface/follow-pointer.ts';
import { screenPointOf } from '../surface/surface-element.ts';

let resizes = 0;

/** Resizes several nodes together with the pointer, also while the view moves under it. */
export function startResizingNodes(event: PointerEvent, nodeIds: readonly string[]) {
  event.stopPropagation();
  if (event.button !== 0) return;
  const { nodes, viewport } = canvas.getState();
  // The nodes as they were at the press. Every step starts from these and the whole distance so
  // far, so steps don't add up.
  const index = indexNodes(nodes);
  const pressed = nodeIds.flatMap((id) => index.get(id) ?? []);
  const start = toCanvas(screenPointOf(event), viewport);
  // One mark for all edits of this drag, and another for the next drag.
  const mark = `resize:${++resizes}`;
  let last = screenPointOf(event);

  const resize = () => {
    const point = toCanvas(last, canvas.getState().viewport);
    const patches = resizeNodesByDrag(pressed, point.x - start.x, point.y - start.y, index);
    canvas.edit({ kind: 'patch-each', patches }, mark);
  };
  const unsubscribe = canvas.subscribe((state, before) => {
    // Before the first move, a change of the view resizes nothing. The edits made here leave the
    // viewport as it is, so they don't call `resize` again.
    const { isResizingNodes } = useGestures.getState();
    if (isResizingNodes && state.viewport !== before.viewport) resize();
  });
  // From the press on, all of them have a width of their own.
  resize();

  followPointer(event, {
    move(point) {
      last = point;
      useGestures.setState({ isResizingNodes: true });
      resize();
    },
    end() {
      unsubscribe();
      useGestures.setState({ isResizingNodes: false });
    },
  });
}

/** Resizes several nodes by the arrow keys. Several presses in a row are one undo step. */
export function resizeNodesByKey(event: KeyboardEvent, nodeIds: readonly string[]) {
  const arrow = ARROWS[event.key];
  if (!arrow) return;
  event.preventDefault();
  const { nodes, viewport } = canvas.getState();
  const index = indexNodes(nodes);
  // Right and Down count as positive, Left and Up as negative. A step of 10 pixels at zoom 0.5 is
  // 20 on the canvas.
  const distance = ((arrow.x + arrow.y) * stepOf(event)) / viewport.zoom;
  const resized = nodeIds.flatMap((id) => index.get(id) ?? []);
  const patches = resizeNodesByDrag(resized, distance, distance, index);
  canvas.edit({ kind: 'patch-each', patches }, `resize-keys:${nodeIds.join()}`);
}
