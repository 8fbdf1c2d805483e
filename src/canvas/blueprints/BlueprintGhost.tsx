/*
 * Draws a preview of the blueprint that is being placed and handles the input that ends the
 * placing. The placing store holds the blueprint and the point; pointer movements write the point
 * there, and the preview renders again at it. A click on the canvas or Enter places the blueprint
 * and Escape drops it. Either way the store loses its blueprint, which unmounts the preview and
 * its listeners.
 */
import { useEffect, useMemo, useState } from 'react';
import { createPortal } from 'react-dom';
import type { Blueprint } from '../../document/files/blueprints.ts';
import { indexNodes } from '../../document/node-index.ts';
import { getNodeBox } from '../../document/places/node-size.ts';
import { centreNodesOn } from '../../document/places/place-nodes.ts';
import { type CanvasPoint, type ScreenPoint, toCanvas } from '../../document/places/points.ts';
import { canvas } from '../../document/store.ts';
import { speak } from '../../ui/spoken-news.tsx';
import { continueByKeysAt, isLedByKeys } from '../focus/card-focus.ts';
import { connectionPath } from '../surface/edge-path.ts';
import { screenPointOf } from '../surface/surface-element.ts';
import styles from './blueprint-ghost.module.css';
import {
  instantiateBlueprintAt,
  moveBlueprint,
  stopPlacingBlueprint,
  useBlueprintPlacing,
} from './placing.ts';

/** The preview of a blueprint that follows the pointer until it is placed. */
export function BlueprintGhost() {
  const { blueprint, point } = useBlueprintPlacing();
  return blueprint && <Ghost blueprint={blueprint} point={point} />;
}

/**
 * The preview's nodes are laid out around the origin, so moving the whole preview takes no more
 * than one translation to the point.
 */
const MIDDLE = { x: 0, y: 0 } as CanvasPoint;

function Ghost({ blueprint, point }: { blueprint: Blueprint; point: CanvasPoint }) {
  useHand();
  // Chosen once when the preview appears; a later change between keys and pointer doesn't reword
  // it.
  const [hint] = useState(
    () => `${isLedByKeys() ? 'Enter' : 'Click'} to place blueprint · Esc to cancel`,
  );
  // The preview is hidden from screen readers, so the hint is spoken instead.
  useEffect(() => speak(hint), [hint]);
  // Each pointer movement renders this component again, but the layout depends on the blueprint
  // alone.
  const { nodes, index } = useMemo(() => {
    const centred = centreNodesOn(blueprint.nodes, MIDDLE);
    return { nodes: centred, index: indexNodes(centred) };
  }, [blueprint]);
  return (
    <div
      className={styles.ghost}
      style={{ translate: `${point.x}px ${point.y}px` }}
      data-testid="blueprint-ghost-preview"
      aria-hidden
    >
      <svg className={styles.lines}>
        <title>Connections</title>
        {nodes.flatMap((node) =>
          node.parentIds.flatMap((id) => {
            // A parent that isn't among the blueprint's nodes gets no line.
            const parent = index.get(id);
            const d = parent && connectionPath(parent, node, index);
            return d ? <path key={`${id} ${node.id}`} d={d} /> : [];
          }),
        )}
      </svg>
      {nodes.map((node) => {
        const { left, top, right, bottom } = getNodeBox(node, index);
        return (
          <div
            key={node.id}
            className={styles.node}
            style={{ left, top, width: right - left, height: bottom - top }}
          >
            {node.title || node.type}
          </div>
        );
      })}
      {createPortal(
        <p className={styles.hint} data-testid="blueprint-ghost-hint">
          {hint}
        </p>,
        document.body,
      )}
    </div>
  );
}

/** Moves the preview with the pointer and listens for the click or key that places or cancels it. */
function useHand() {
  useEffect(() => {
    const listening = new AbortController();
    // Capturing on the window comes before the handlers of the elements below it, so a stopped
    // event doesn't reach them.
    const options = { capture: true, signal: listening.signal };
    // Kept in screen coordinates, since the canvas point under a resting pointer changes with the
    // viewport. Until the first movement it is undefined, and the preview stays at its starting
    // point.
    let hand: ScreenPoint | undefined;
    const pointAt = (point: ScreenPoint) => toCanvas(point, canvas.getState().viewport);
    const follow = () => hand && moveBlueprint(pointAt(hand));
    const isOnCanvas = ({ target }: Event) =>
      (target as Element).closest?.('#canvas-background') !== null;
    const onMove = (event: PointerEvent) => {
      hand = screenPointOf(event);
      follow();
    };
    window.addEventListener('pointermove', onMove, options);
    // The wheel moves the canvas under a resting pointer.
    const unsubscribe = canvas.subscribe(({ viewport }, before) => {
      if (viewport !== before.viewport) follow();
    });
    const onPress = (event: PointerEvent) => {
      // Other buttons and presses outside the canvas go on as usual, and the placing continues.
      if (event.button !== 0 || !isOnCanvas(event)) return;
      event.stopPropagation();
      event.preventDefault();
      // Uses the position of the press itself, as a touch may come without an earlier movement.
      instantiateBlueprintAt(pointAt(screenPointOf(event)));
    };
    window.addEventListener('pointerdown', onPress, options);
    const onKey = (event: KeyboardEvent) => {
      const act = {
        Escape: stopPlacingBlueprint,
        // Enter places at the stored point, which exists even if no pointer has moved. When
        // nothing was placed, there is no id and the focus stays.
        Enter() {
          const first = instantiateBlueprintAt(useBlueprintPlacing.getState().point);
          if (first) continueByKeysAt(first);
        },
      };
      const chosen = act[event.key as keyof typeof act];
      // Keys other than these two pass through untouched.
      if (!chosen) return;
      event.stopPropagation();
      event.preventDefault();
      chosen();
    };
    window.addEventListener('keydown', onKey, options);
    // The signal removes the window's listeners together; the store's subscription doesn't use it
    // and is ended separately.
    return () => {
      listening.abort();
      unsubscribe();
    };
  }, []);
}
