import { ChevronLeft, ChevronRight, CircleX } from 'lucide-react';
import { showResult } from '../actions/show-result.ts';
import { clampIndex } from '../model/clamp.ts';
import { useNodeField } from '../store.ts';
import styles from './image-content.module.css';
import { NodeLoader } from './NodeLoader.tsx';
import { NodePicture } from './NodePicture.tsx';

/** The pictures of a node, one at a time. */
export function ImageResults({ id, alt }: { id: string; alt: string }) {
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
      {url && <NodePicture id={id} url={url} alt={alt} />}
      {variation?.status === 'failed' && (
        <div className={styles.failedVariation}>
          <CircleX size={24} />
          Failed
        </div>
      )}
      {isWaiting && <NodeLoader id={id} variation={variation && index} />}
      {count > 1 && <Carousel id={id} index={index} count={count} />}
    </>
  );
}

function Carousel({ id, index, count }: { id: string; index: number; count: number }) {
  const steps = [
    { title: 'Previous image', step: -1, Icon: ChevronLeft },
    { title: 'Next image', step: 1, Icon: ChevronRight },
  ];
  return (
    <div className={styles.carousel}>
      {steps.map(({ title, step, Icon }) => (
        <button
          key={title}
          type="button"
          title={title}
          aria-label={title}
          onPointerDown={(event) => event.stopPropagation()}
          onClick={() => showResult(id, (index + step + count) % count)}
        >
          <Icon size={16} />
        </button>
      ))}
      <output data-testid="node-result-counter">
        {index + 1} / {count}
      </output>
    </div>
  );
}
