import { toCanvas } from '../../document/places/points.ts';
import { getNodeAttachmentItems } from '../../document/results/node-attachments.ts';
import { canvas } from '../../document/store.ts';
import { addToChat } from '../../ui/open-view.ts';
import { useGestures } from '../activity/gesture-store.ts';
import { giveKeysTo } from '../focus/card-focus.ts';
import { CLICK_DISTANCE, followPointer } from '../surface/follow-pointer.ts';
import { onFrame } from '../surface/on-frame.ts';
import { elementAt, screenPointOf } from '../surface/surface-element.ts';

/**
 * How far, in pixels, a pressed pointer has to move before its nodes do, so that an unsteady click moves
 * nothing.
 */
const MOVE_DISTANCE = 40;
const HOLD_MS = 500;

let moves = 0;

/**
 * Follows a press on a node. Moving the pointer moves the nodes; moving or holding it hides their
 * controls. Nodes that are dropped on the assistant's panel are attached there, and the canvas is as before.
 */
export function startMovingNodes(
  event: PointerEvent,
  nodeIds: readonly string[],
  onClick?: () => void,
) {
  const start = screenPointOf(event);
  const mark = `move:${++moves}`;
  const places = canvas.getNodes(nodeIds).map(({ id, x, y }) => ({ id, x, y }));
  const { viewport } = canvas.getState();
  let isMoving = false;
  let last = start;
  let lastViewport = viewport;

  const suppressChrome = () => {
    useGestures.setState({ suppressedChromeNodeIds: nodeIds });
    // By touch, no mouse event has given it the keys.
    giveKeysTo(event.target as Element);
  };
  useGestures.setState({ suppressedChromeNodeIds: [] });
  const hold = setTimeout(suppressChrome, HOLD_MS);

  const follow = (point: typeof start) => {
    const { viewport } = canvas.getState();
    // In canvas points, the nodes also follow when the view moves under a resting pointer.
    const [from, to] = [toCanvas(last, lastViewport), toCanvas(point, viewport)];
    last = point;
    lastViewport = viewport;
    const [dx, dy] = [to.x - from.x, to.y - from.y];
    if (dx || dy) canvas.edit({ kind: 'move', ids: nodeIds, dx, dy }, mark);
  };
  const followView = onFrame(() => follow(last));
  const unsubscribe = canvas.subscribe((state, before) => {
    if (isMoving && state.viewport !== before.viewport) followView.ask();
  });

  followPointer(event, {
    move(point) {
      if (isMoving) return follow(point);
      if (Math.hypot(point.x - start.x, point.y - start.y) < MOVE_DISTANCE) return;
      isMoving = true;
      last = point;
      lastViewport = canvas.getState().viewport;
      suppressChrome();
      useGestures.setState({ isNodeDragging: true });
    },
    end({ x, y }, cancelled) {
      clearTimeout(hold);
      unsubscribe();
      followView.flush();
      if (!isMoving) useGestures.setState({ suppressedChromeNodeIds: [] });
      useGestures.setState({ isNodeDragging: false });
      const isClick = !cancelled && Math.hypot(x - start.x, y - start.y) < CLICK_DISTANCE;
      if (isClick && !isMoving) onClick?.();
      const isForChat = elementAt({ x, y })?.closest('[data-takes-cards]');
      if (!isForChat || !isMoving || cancelled) return;
      canvas.edit(
        [
          { kind: 'patch-each', patches: places },
          { kind: 'viewport', viewport },
        ],
        mark,
      );
      addToChat(canvas.getNodes(nodeIds).flatMap((node) => getNodeAttachmentItems(node)));
    },
  });
}
