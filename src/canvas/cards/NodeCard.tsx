/*
 * Assembles the full card of a node: a label row with title and status, the content for its type,
 * and the controls of a selected card. The node's type drives both the content, through a lookup
 * table, and whether a title stands above it. Each part receives just the id and the card passes
 * no node data down. State that the styles need is put on the outer element as data attributes.
 */
import { memo, type ReactNode } from 'react';
import {
  isAudioNodeType,
  isReferenceNodeType,
  isUploadedMediaNode,
  type NodeType,
} from '../../../shared/workflow-node.ts';
import { indexNodes } from '../../document/node-index.ts';
import { useNodeField, useNodes } from '../../document/store.ts';
import { AudioContent } from './AudioContent.tsx';
import styles from './card.module.css';
import { ImageContent } from './ImageContent.tsx';
import { LinkContent } from './LinkContent.tsx';
import { NodeStatus } from './NodeStatus.tsx';
import { NodeTitle } from './NodeTitle.tsx';
import { useNodeWidth } from './node-geometry.ts';
import { OptionsButton } from './OptionsButton.tsx';
import { ReferenceContent } from './ReferenceContent.tsx';
import { ResizeHandle } from './ResizeHandle.tsx';
import { PlainContent } from './StillContent.tsx';
import { useIsSelected } from './selected-cards.ts';
import { TextContent } from './TextContent.tsx';
import { AudioTrimContent } from './trim/AudioTrimContent.tsx';
import { VideoTrimContent } from './trim/VideoTrimContent.tsx';
import { VideoContent } from './VideoContent.tsx';

/** The component that draws the inside of a card, for each node type. */
const contents: Partial<Record<NodeType, (props: { id: string }) => ReactNode>> = {
  Text: TextContent,
  Image: ImageContent,
  Video: VideoContent,
  Audio: AudioContent,
  Link: LinkContent,
  'Video Trim': VideoTrimContent,
  'Audio Trim': AudioTrimContent,
  Style: ReferenceContent,
  Character: ReferenceContent,
  Product: ReferenceContent,
  Background: ReferenceContent,
};

/** These cards show their name inside, so there is no title above them. */
const bearsItsName = (type: NodeType) => isAudioNodeType(type) || isReferenceNodeType(type);

/** A node's card with its title, status, connectors and resize handle. */
export const NodeCard = memo(function NodeCard({ id }: { id: string }) {
  // Can be undefined when the field has no value, so each use below checks it before passing it to
  // a type test.
  const type = useNodeField(id, 'type');
  const width = useNodeWidth(id);
  const isSelected = useIsSelected(id);
  // True for an image node with a result that is either finished or uploaded. A generated image
  // that still has its old result but whose status is no longer 'success' doesn't count, while an
  // uploaded one counts whatever its status.
  const isPicture = useNodes((nodes) => {
    const node = indexNodes(nodes).get(id);
    return (
      node?.type === 'Image' &&
      Boolean(node.resultUrl) &&
      (node.status === 'success' || isUploadedMediaNode(node))
    );
  });
  // Types that are missing from the table, and a missing type, get the plain content. The table
  // lives outside the component, so its entries keep their identity between renders; a component
  // created here would be mounted anew each time and lose its state.
  const Content = (type && contents[type]) ?? PlainContent;
  return (
    <div
      className={styles.card}
      style={{ width }}
      data-testid="canvas-node-card"
      data-node-cursor-surface="grab"
      data-picture={isPicture || undefined}
      data-reference={(type && isReferenceNodeType(type)) || undefined}
    >
      <div className={styles.label}>
        {type === 'Video Trim' ? (
          <span className={styles.title}>{type}</span>
        ) : (
          type && !bearsItsName(type) && <NodeTitle id={id} />
        )}
        <NodeStatus id={id} />
      </div>
      <Content id={id} />
      {isSelected && <ResizeHandle id={id} />}
      {isSelected && <OptionsButton />}
    </div>
  );
});
