import { memo } from 'react';
import { NodeControls } from '../controls/NodeControls.tsx';
import { useGestures } from '../gestures/gesture-store.ts';
import { pressNode } from '../gestures/press-node.ts';
import { isNodeSelected, useNodeField, useScene } from '../store.ts';
import styles from './card.module.css';
import { useCardChrome } from './card-chrome.ts';
import { NodeCard } from './NodeCard.tsx';
import { NodeConnectors } from './NodeConnectors.tsx';

/** The frame around a node follows its place; moving it renders nothing inside. */
export const CanvasNode = memo(function CanvasNode({ id }: { id: string }) {
  const x = useNodeField(id, 'x');
  const y = useNodeField(id, 'y');
  const type = useNodeField(id, 'type');
  const isGenerating = useNodeField(id, 'status') === 'loading';
  const isSelected = useScene((state) => isNodeSelected(state, id));
  const isTarget = useGestures(({ connection }) => connection?.hoveredNodeId === id);
  const isHighlighted = useScene(
    ({ highlightedNodeId, selectedConnection }) =>
      id === highlightedNodeId ||
      id === selectedConnection?.parentId ||
      id === selectedConnection?.childId,
  );
  const chrome = useCardChrome(id);
  if (!type) return null;
  return (
    <div
      className={styles.node}
      style={{ transform: `translate(${x}px, ${y}px)` }}
      data-testid="canvas-node"
      data-node-id={id}
      data-node-type={type}
      data-node-cursor="grab"
      data-node-generating={isGenerating || undefined}
      data-selected={isSelected || undefined}
      data-highlighted={isHighlighted || isTarget || undefined}
      onPointerDown={(event) => pressNode(event.nativeEvent, id)}
    >
      <NodeConnectors id={id} isPersistent={chrome !== 'none'} />
      <NodeCard id={id} />
      {chrome === 'panel' && <NodeControls id={id} />}
    </div>
  );
});
