import { useState } from 'react';
import { appendCanvasImagePreview } from '../../../shared/canvas-image-preview.ts';
import { resolveMediaUrl } from '../../backend/media-url.ts';
import { canvas } from '../../document/store.ts';
import { useLightGround } from '../../ui/light-ground.ts';
import { CanvasPreviewImage } from './CanvasPreviewImage.tsx';
import { LostMedia } from './LostMedia.tsx';
import { storeMeasuredRatio } from './measured-ratios.ts';
import { useNodeHeight, useNodeWidth } from './node-geometry.ts';
import styles from './picture.module.css';
import { useIsSelected } from './selected-cards.ts';

interface NodePictureProps {
  id: string;
  url: string;
  alt?: string;
}

export function NodePicture({ id, url, alt }: NodePictureProps) {
  const width = useNodeWidth(id);
  const height = useNodeHeight(id);
  const isSelected = useIsSelected(id);
  const [lostUrl, setLostUrl] = useState<string>();
  const ground = useLightGround(
    canBeCutOut(id) ? appendCanvasImagePreview(resolveMediaUrl(url), 256) : undefined,
  );
  if (lostUrl === url || !resolveMediaUrl(url))
    return <LostMedia id={id} what="picture" url={url} onFound={() => setLostUrl(undefined)} />;
  return (
    <CanvasPreviewImage
      className={styles.picture}
      originalSrc={url}
      alt={alt}
      cssWidth={width}
      cssHeight={height}
      selected={isSelected}
      style={ground}
      onLoad={({ currentTarget }) => {
        storeMeasuredRatio(id, currentTarget);
        const giveWay = () => {
          currentTarget.dataset.loaded = 'true';
        };
        // A loaded picture is shown only after it is decoded; until then the old one stays.
        currentTarget.decode().then(giveWay, giveWay);
      }}
      onError={() => setLostUrl(url)}
    />
  );
}

/** Whether the picture may have no background. Ordinary results always have one. */
function canBeCutOut(id: string) {
  const { isUploadedAsset, isEditedAsset, transparentBackground } = canvas.getNode(id) ?? {};
  return Boolean(isUploadedAsset || isEditedAsset || transparentBackground);
}
