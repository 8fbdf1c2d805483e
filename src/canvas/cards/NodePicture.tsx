/*
 * Shows a card's picture, or a notice in its place when the url is marked as deleted, failed to
 * load or can't be resolved. The card's size and selection go to the preview image along with the
 * url. On load, the measured ratio is stored under the card's id, and the picture is marked as
 * loaded once decoding has settled.
 */
import { useState } from 'react';
import { resolveMediaUrl } from '../../backend/media-url.ts';
import { CanvasPreviewImage } from './CanvasPreviewImage.tsx';
import { useIsDeleted } from './deleted-media.ts';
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
  // Holds the url that failed instead of a flag, so a changed url is tried at once: after "a"
  // fails, "b" no longer equals it.
  const [lostUrl, setLostUrl] = useState<string>();
  const isDeleted = useIsDeleted(url);
  if (isDeleted || lostUrl === url || !resolveMediaUrl(url))
    return <LostMedia id={id} what="picture" url={url} onFound={() => setLostUrl(undefined)} />;
  return (
    <CanvasPreviewImage
      className={styles.picture}
      originalSrc={url}
      alt={alt}
      cssWidth={width}
      cssHeight={height}
      selected={isSelected}
      onLoad={({ currentTarget }) => {
        storeMeasuredRatio(id, currentTarget);
        // Runs whether decoding succeeds or fails, as otherwise a failed decode would leave the
        // picture unmarked for good.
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
