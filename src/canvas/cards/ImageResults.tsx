/*
 * Draws the slot that is currently shown for a node. The picture, the failure mark, the loader and
 * the carousel all read from that one slot, so they agree on the index. Stepping in the carousel
 * goes through showResult, not through state held here.
 */
import { CircleX } from 'lucide-react';
import { isUploadedMediaNode } from '../../../shared/workflow-node.ts';
import { indexNodes } from '../../document/node-index.ts';
import { useIsAtWork, useNodes } from '../../document/store.ts';
import { useShownSlot } from '../../document/use-shown-picture.ts';
import { showResult } from '../actions/show-result.ts';
import { Carousel } from './Carousel.tsx';
import styles from './image-content.module.css';
import { NodeLoader } from './NodeLoader.tsx';
import { NodePicture } from './NodePicture.tsx';

/** The pictures of a node, one at a time, with a carousel for the others. */
export function ImageResults({ id }: { id: string }) {
  const isUploaded = useNodes((nodes) => {
    const node = indexNodes(nodes).get(id);
    return node !== undefined && isUploadedMediaNode(node);
  });
  const isAtWork = useIsAtWork(id);
  const slot = useShownSlot(id);
  // This return has to stay below the hooks above, since React needs the same hooks to run on each
  // render, with or without a slot.
  if (!slot) return null;
  const { status, url, index, count } = slot;
  const isVariation = slot.sourceKind === 'image-variation';
  // A variation waits on its own slot's status, other slots on the whole node. With the node at
  // work, a variation slot that is 'failed' shows "Failed" without a loader.
  const isWaiting = isVariation ? status === 'generating' : isAtWork;
  return (
    <>
      {url && <NodePicture id={id} url={url} alt={isUploaded ? 'Uploaded' : 'Generated'} />}
      {status === 'failed' && (
        <div className={styles.failedVariation}>
          <CircleX size={24} />
          Failed
        </div>
      )}
      {isWaiting && <NodeLoader id={id} variation={isVariation ? index : undefined} />}
      {count > 1 && (
        <Carousel
          what="image"
          index={index}
          count={count}
          onShow={(next) => showResult(id, next)}
        />
      )}
    </>
  );
}
