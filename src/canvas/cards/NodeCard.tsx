import { memo, type ReactNode } from 'react';
import { isUploadedMediaNode, type NodeType } from '../../../shared/workflow-node.ts';
import { indexNodes } from '../model/node-index.ts';
import { isNodeSelected, useNodeField, useScene } from '../store.ts';
import { AudioContent } from './AudioContent.tsx';
import styles from './card.module.css';
import { ImageContent } from './ImageContent.tsx';
import { NodeStatus } from './NodeStatus.tsx';
import { NodeTitle } from './NodeTitle.tsx';
import { useNodeWidth } from './node-geometry.ts';
import { ResizeHandle } from './ResizeHandle.tsx';
import { PlainContent } from './StillContent.tsx';
import { TextContent } from './TextContent.tsx';
import { VideoContent } from './VideoContent.tsx';

/** What each type shows inside its card. */
const contents: Partial<Record<NodeType, (props: { id: string }) => ReactNode>> = {
  Text: TextContent,
  Image: ImageContent,
  Video: VideoContent,
  Audio: AudioContent,
};

/** The card itself with what is written and pressed around its edge. */
export const NodeCard = memo(function NodeCard({ id }: { id: string }) {
  const type = useNodeField(id, 'type');
  const width = useNodeWidth(id);
  const isSelected = useScene((state) => isNodeSelected(state, id));
  const isPicture = useScene(({ nodes }) => {
    const node = indexNodes(nodes).get(id);
    return (
      node?.type === 'Image' &&
      Boolean(node.resultUrl) &&
      (node.status === 'success' || isUploadedMediaNode(node))
    );
  });
  const Content = (type && contents[type]) ?? PlainContent;
  return (
    <div
      className={styles.card}
      style={{ width }}
      data-testid="canvas-node-card"
      data-node-cursor-surface="grab"
      data-picture={isPicture || undefined}
    >
      <div className={styles.label}>
        {type !== 'Audio' && <NodeTitle id={id} />}
        <NodeStatus id={id} />
      </div>
      <Content id={id} />
      {isSelected && <ResizeHandle id={id} />}
    </div>
  );
});
