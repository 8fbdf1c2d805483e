/*
 * Builds the props that a node's outer element needs in whatever form it is drawn: place,
 * accessible text, data attributes, ref and press handler. Scene values are read together in
 * readFrame, while selection, lost results and gestures come from their own stores. The hook gives
 * undefined when the scene has no such node.
 */
import { type PointerEvent, useCallback, useRef } from 'react';
import { indexNodes } from '../../document/node-index.ts';
import type { Scene } from '../../document/store.ts';
import { useSceneValues } from '../../document/use-scene-values.ts';
import { useGestures } from '../activity/gesture-store.ts';
import { registerCard } from '../focus/card-focus.ts';
import { handleNodePointerDown } from '../gestures/press-node.ts';
import type { DrawnNode } from '../view/visible-nodes.ts';
import styles from './card.module.css';
import { describeCard, describeCrop, describeGroup, describeInputs } from './describe-card.ts';
import { useIsResultLost } from './lost-cards.ts';
import { useIsSelected } from './selected-cards.ts';

/** Reads all values of a frame in one pass, since thousands of frames may ask at each change. */
function readFrame(scene: Scene, id: string, isLost: boolean) {
  const index = indexNodes(scene.nodes);
  const node = index.get(id);
  // Both ends of the selected connection light up, as does the node highlighted by itself.
  const { highlightedNodeId, selectedConnection } = scene;
  return (
    node && {
      x: node.x,
      y: node.y,
      type: node.type,
      title: node.title,
      description:
        describeCrop(node, index) +
        describeCard(node, isLost) +
        describeInputs(node, index) +
        describeGroup(node, scene.groups),
      isGenerating: node.status === 'loading',
      isHighlighted:
        id === highlightedNodeId ||
        id === selectedConnection?.parentId ||
        id === selectedConnection?.childId,
    }
  );
}

/**
 * The position, the data attributes and the press handler for a node's element, in any form. Thousands of empty
 * ones may belong to a selection, so these follow a drag only once it ends.
 */
export function useNodeFrame({ id, form }: DrawnNode) {
  // A lost result changes the spoken description, and describeCard then bypasses its cache.
  const isLost = useIsResultLost(id);
  // Only the 'place' form rests during a drag; other forms keep following the pointer.
  const isResting = useGestures(({ isNodeDragging }) => isNodeDragging && form === 'place');
  const last = useRef<ReturnType<typeof readFrame>>(undefined);
  // While resting, the selector returns the very object it read before, so a moving selection
  // costs these frames no new reading. The first call still has to read, since nothing is kept
  // yet. When the drag ends, isResting turns false and the next reading brings the final position.
  const frame = useSceneValues((scene) => {
    if (!isResting || !last.current) last.current = readFrame(scene, id, isLost);
    return last.current;
  });
  const isSelected = useIsSelected(id);
  // A connection being drawn marks the node under it only if that node doesn't refuse it.
  const isAimedAt = useGestures(
    ({ connection }) => connection?.hoveredNodeId === id && !connection.refusal,
  );
  // The callback stays the same between renders; a new one each time would make React detach and
  // attach the card's ref again.
  const ref = useCallback(
    (card: HTMLElement | null) => (card ? registerCard(id, card) : undefined),
    [id],
  );
  // Flags become undefined instead of false, because React would write data-selected="false",
  // which a selector for the bare attribute still matches.
  return (
    frame && {
      ref,
      role: 'group',
      'aria-label': frame.title || frame.type,
      'aria-description': frame.description,
      tabIndex: -1,
      className: styles.node,
      style: { transform: `translate(${frame.x}px, ${frame.y}px)` },
      'data-testid': 'canvas-node',
      'data-node-id': id,
      'data-node-type': frame.type,
      'data-node-cursor': 'grab',
      'data-node-generating': frame.isGenerating || undefined,
      'data-selected': isSelected || undefined,
      'data-highlighted': frame.isHighlighted || isAimedAt || undefined,
      onPointerDown: (event: PointerEvent) => handleNodePointerDown(event.nativeEvent, id),
    }
  );
}
