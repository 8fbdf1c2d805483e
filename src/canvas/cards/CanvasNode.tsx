import { memo, type ReactNode } from 'react';
import type { NodeType } from '../../../shared/workflow-node.ts';
import { pressNode } from '../gestures/press-node.ts';
import { useCanvas, useNode } from '../store.ts';
import styles from './card.module.css';
import { NodeConnectors } from './NodeConnectors.tsx';
import { NodeTitle } from './NodeTitle.tsx';
import { TextContent } from './TextContent.tsx';

/** What each type shows inside its card. */
const contents: Partial<Record<NodeType, (props: { id: string }) => ReactNode>> = {
  Text: TextContent,
};

/** The frame around a node follows its place; moving it renders nothing inside. */
export function CanvasNode({ id }: { id: string }) {
  const node = useNode(id);
  const isSelected = useCanvas((state) => state.selectedNodeIds.includes(id));
  const isHighlighted = useCanvas(
    ({ highlightedNodeId, selectedConnection }) =>
      id === highlightedNodeId ||
      id === selectedConnection?.parentId ||
      id === selectedConnection?.childId,
  );
  if (!node) return null;
  return (
    <div
      className={styles.node}
      style={{ transform: `translate(${node.x}px, ${node.y}px)` }}
      data-testid="canvas-node"
      data-node-id={id}
      data-node-type={node.type}
      data-node-cursor="grab"
      data-node-generating={node.status === 'loading' || undefined}
      data-selected={isSelected || undefined}
      data-highlighted={isHighlighted || undefined}
      onPointerDown={(event) => pressNode(event.nativeEvent, id)}
    >
      <NodeConnectors id={id} isPersistent={isSelected} />
      <Card id={id} />
    </div>
  );
}

const CARD_WIDTHS: Partial<Record<NodeType, number>> = { Video: 385, Audio: 420 };

const Card = memo(function Card({ id }: { id: string }) {
  const type = useNode(id)?.type;
  const customWidth = useNode(id)?.customWidth;
  const Content = type && contents[type];
  if (!Content) return null;
  return (
    <div
      className={styles.card}
      style={{ width: customWidth ?? CARD_WIDTHS[type] ?? 365 }}
      data-testid="canvas-node-card"
      data-node-cursor-surface="grab"
    >
      <NodeTitle id={id} />
      <Content id={id} />
    </div>
  );
});
