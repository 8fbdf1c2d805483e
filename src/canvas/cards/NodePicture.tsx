import { useState } from 'react';
import { isNodeSelected, useScene } from '../store.ts';
import { CanvasPreviewImage } from './CanvasPreviewImage.tsx';
import { LostMedia } from './LostMedia.tsx';
import { keepMeasuredRatio } from './measured-ratios.ts';
import { useNodeHeight, useNodeWidth } from './node-geometry.ts';
import styles from './picture.module.css';

interface NodePictureProps {
  id: string;
  url: string;
  alt?: string;
}

/** A picture that fills its node's card. */
export function NodePicture({ id, url, alt }: NodePictureProps) {
  const width = useNodeWidth(id);
  const height = useNodeHeight(id);
  const isSelected = useScene((state) => isNodeSelected(state, id));
  const [lostUrl, setLostUrl] = useState<string>();
  if (lostUrl === url) return <LostMedia what="picture" />;
  return (
    <CanvasPreviewImage
      className={styles.picture}
      originalSrc={url}
      alt={alt}
      cssWidth={width}
      cssHeight={height}
      selected={isSelected}
      onLoad={({ currentTarget }) => {
        currentTarget.dataset.loaded = 'true';
        keepMeasuredRatio(id, currentTarget);
      }}
      onError={() => setLostUrl(url)}
    />
  );
}
