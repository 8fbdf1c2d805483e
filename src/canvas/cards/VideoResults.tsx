/*
 * Shows a video node's current clip, with a badge for an enhanced draft and a carousel when there
 * are several. A running generation adds its loader without removing the clip. The clip is keyed
 * by its url, so switching to another one mounts a new player instead of reusing the old one's
 * state.
 */
import { WandSparkles } from 'lucide-react';
import { useIsAtWork, useNodeField } from '../../document/store.ts';
import { useShownSlot } from '../../document/use-shown-picture.ts';
import { showClip } from '../actions/show-clip.ts';
import { Carousel } from './Carousel.tsx';
import styles from './image-content.module.css';
import { NodeClip } from './NodeClip.tsx';
import { NodeLoader } from './NodeLoader.tsx';

/** The clips of a node, one at a time, with a carousel for the others. */
export function VideoResults({ id }: { id: string }) {
  const isWorking = useIsAtWork(id);
  const url = useNodeField(id, 'resultUrl');
  // Without a shown slot both fall back to 0, which keeps the carousel hidden, as does a count of
  // 1.
  const { index = 0, count = 0 } = useShownSlot(id) ?? {};
  const isEnhanced = useNodeField(id, 'videoMode') === 'draft-enhance';
  return (
    <>
      {url && <NodeClip key={url} id={id} url={url} />}
      {isEnhanced && (
        <span className={styles.badge} title="Enhanced Draft">
          <WandSparkles size={13} aria-label="Enhanced Draft" />
        </span>
      )}
      {isWorking && <NodeLoader id={id} />}
      {count > 1 && (
        <Carousel what="video" index={index} count={count} onShow={(next) => showClip(id, next)} />
      )}
    </>
  );
}
