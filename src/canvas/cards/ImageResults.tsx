import { CircleX } from 'lucide-react';
import { isUploadedMediaNode } from '../../../shared/workflow-node.ts';
import { showResult } from '../actions/show-result.ts';
import { clampIndex } from '../model/clamp.ts';
import { indexNodes } from '../model/node-index.ts';
import { useNodeField, useScene } from '../store.ts';
import { Carousel } from './Carousel.tsx';
import styles from './image-content.module.css';
import { NodeLoader } from './NodeLoader.tsx';
import { NodePicture } from './NodePicture.tsx';

/** The pictures of a node, one at a time. */
export function ImageResults({ id }: { id: string }) {
  const isUploaded = useScene(({ nodes }) => {
    const node = indexNodes(nodes).get(id);
    return node !== undefined && isUploadedMediaNode(node);
  });
  const status = useNodeField(id, 'status');
  const resultUrl = useNodeField(id, 'resultUrl');
  const urls = useNodeField(id, 'resultUrls') ?? [];
  const variations = useNodeField(id, 'imageVariations') ?? [];
  const count = variations.length || urls.length;
  const index = clampIndex(useNodeField(id, 'carouselIndex'), count);

  const variation = variations[index];
  const url = variation ? variation.url : urls[index] || resultUrl;
  const isWaiting = variation
    ? variation.status === 'generating'
    : status === 'loading' || status === 'queued';
  return (
    <>
      {url && <NodePicture id={id} url={url} alt={isUploaded ? 'Uploaded' : 'Generated'} />}
      {variation?.status === 'failed' && (
        <div className={styles.failedVariation}>
          <CircleX size={24} />
          Failed
        </div>
      )}
      {isWaiting && <NodeLoader id={id} variation={variation && index} />}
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
