/*
 * Runs a keyboard session in which one target at a time is the far end of a connection line.
 * Targets, candidates and the node index are taken once at the start, while the check for what can
 * still be connected reads the current canvas. Tab and the arrows change the target, which redraws
 * the line, brings the card into view and focuses it. Enter or Space applies the choice, and every
 * way out goes through the same cleanup.
 */
import { disconnectNodes } from '../../document/changes/connecting.ts';
import { getNodeBox } from '../../document/places/node-size.ts';
import { toScreen } from '../../document/places/points.ts';
import { canvas } from '../../document/store.ts';
import { ARROWS } from '../../ui/arrow-keys.ts';
import { speak } from '../../ui/spoken-news.tsx';
import { useGestures } from '../activity/gesture-store.ts';
import { focusCard } from '../focus/card-focus.ts';
import { nodeTowards, readingOrder } from '../focus/reading-order.ts';
import { sideMiddle } from '../surface/edge-path.ts';
import { revealNodes } from '../view/focus.ts';
import { connectionChanges, connectionPairs, drawConnection } from './connect-nodes.ts';

type Side = 'left' | 'right';

const canBeConnected = (nodeIds: readonly string[], side: Side, id: string) =>
  connectionChanges(nodeIds, side, id).length > 0;

function existingConnections(nodeIds: readonly string[], side: Side, id: string) {
  const index = canvas.getNodeIndex();
  return connectionPairs(nodeIds, side, id).filter(({ parentId, childId }) =>
    index.get(childId)?.parentIds.includes(parentId),
  );
}

/** The nodes that can be connected to these nodes, or already are, in reading order. */
export const findConnectionTargets = (nodeIds: readonly string[], side: Side) =>
  readingOrder(canvas.getState().nodes).filter(
    (id) =>
      !nodeIds.includes(id) &&
      (canBeConnected(nodeIds, side, id) || existingConnections(nodeIds, side, id).length > 0),
  );

/** Draws a line whose other end is moved from card to card by the keyboard. */
export function connectByKeys(nodeIds: readonly string[], side: Side) {
  const [nodeId = ''] = nodeIds;
  const index = canvas.getNodeIndex();
  const targets = findConnectionTargets(nodeIds, side);
  const candidates = targets.flatMap((id) => index.get(id) ?? []);
  const isFree = (id: string) => canBeConnected(nodeIds, side, id);
  const free = candidates.filter(({ id }) => isFree(id));
  const outwards = { x: side === 'right' ? 1 : -1, y: 0 } as const;
  // Prefers the nearest connectable card on the side the line leaves from, then the first
  // connectable one in reading order, and only then one that is already connected.
  const first = nodeTowards(outwards, nodeId, free, index) ?? free[0]?.id ?? targets[0];
  if (!first) return;
  let target = first;
  const opener = document.activeElement as HTMLElement | null;

  const show = () => {
    const node = canvas.getNode(target);
    // The target may have been deleted since it was chosen, which ends the session.
    if (!node) return finish();
    const place = sideMiddle(getNodeBox(node, index), side === 'right' ? 'left' : 'right');
    useGestures.setState({
      connection: {
        nodeId,
        side,
        memberIds: nodeIds,
        hoveredNodeId: target,
        end: toScreen(place, canvas.getState().viewport),
        keyHint: `Enter to ${isFree(target) ? 'connect' : 'disconnect'}`,
      },
      // The panel would cover cards that can be chosen.
      suppressedChromeNodeIds: nodeIds,
    });
  };
  // The target is set before the view moves, because a changed viewport calls show again and must
  // find the new target.
  const goTo = (id: string | undefined) => {
    const node = id && canvas.getNode(id);
    if (!node) return;
    target = id;
    show();
    revealNodes([node]);
    focusCard(id);
  };
  const choose = () => {
    const node = canvas.getNode(target);
    if (!node) return;
    const name = node.title || node.type;
    // Connecting comes first: if two of three nodes are already linked to the target, Enter links
    // the third. Only when nothing can be added does it disconnect.
    if (isFree(target)) {
      drawConnection(nodeIds, side, target);
      return speak(`Connected with ${name}`);
    }
    for (const connection of existingConnections(nodeIds, side, target)) {
      // The nodes are read anew on each pass, so each edit builds on the one before.
      canvas.edit(disconnectNodes(connection, canvas.getState().nodes), `disconnect:${target}`);
    }
    speak(`Disconnected from ${name}`);
  };
  const finish = () => {
    listening.abort();
    unsubscribe();
    useGestures.setState({ connection: undefined, suppressedChromeNodeIds: [] });
    opener?.focus({ preventScroll: true });
  };

  const onKey = (event: KeyboardEvent) => {
    const { key, shiftKey } = event;
    const arrow = ARROWS[key];
    if (key === 'Tab') {
      // Wraps at both ends: with three targets, 2 + 1 gives 3 % 3 = 0, and 0 - 1 gives -1, which
      // at() reads as the last.
      goTo(targets.at((targets.indexOf(target) + (shiftKey ? -1 : 1)) % targets.length));
    } else if (arrow) goTo(nodeTowards(arrow, target, candidates, index));
    else if (key === 'Enter' || key === ' ') {
      choose();
      finish();
    } else if (key === 'Escape') finish();
    else return;
    event.preventDefault();
    event.stopPropagation();
  };
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  // Listening on the window, it gets the keys before the canvas's shortcuts do.
  window.addEventListener('keydown', onKey, options);
  // A press anywhere ends the session without connecting, and the press itself goes on to its
  // target.
  window.addEventListener('pointerdown', finish, options);
  // The line's end is in screen coordinates, so it has to be worked out again whenever the view
  // moves.
  const unsubscribe = canvas.subscribe((state, before) => {
    if (state.viewport !== before.viewport) show();
  });
  // Must come last: show may call finish, which needs both listening and unsubscribe to exist.
  goTo(first);
}
