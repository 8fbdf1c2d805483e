import { WandSparkles } from 'lucide-react';
import { showClip } from '../actions/show-clip.ts';
import { clampIndex } from '../model/clamp.ts';
import { useIsAtWork, useNodeField } from '../store.ts';
import { Carousel } from './Carousel.tsx';
import styles from './image-content.module.css';
import { NodeClip } from './NodeClip.tsx';
import { NodeLoader } from './NodeLoader.tsx';

/** The clips of a node, one at a time. */
export function VideoResults({ id }: { id: string }) {
  const isWorking = useIsAtWork(id);
  const resultUrl = useNodeField(id, 'resultUrl');
  const urls = useNodeField(id, 'resultUrls') ?? [];
  const isEnhanced = useNodeField(id, 'videoMode') === 'draft-enhance';
  const index = clampIndex(useNodeField(id, 'carouselIndex'), urls.length);
  const url = urls[index] || resultUrl;
  return (
    <>
      {url && <NodeClip key={url} id={id} url={url} />}
      {isEnhanced && (
        <span className={styles.badge} title="Enhanced Draft">
          <WandSparkles size={13} aria-label="Enhanced Draft" />
        </span>
      )}
      {isWorking && <NodeLoader id={id} />}
      {urls.length > 1 && (
        <Carousel
          what="video"
          index={index}
          count={urls.length}
          onShow={(next) => showClip(id, next)}
        />
      )}
    </>
  );
}
