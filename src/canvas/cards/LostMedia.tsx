import { ImageOff, VideoOff, VolumeX } from 'lucide-react';
import { useEffect, useEffectEvent } from 'react';
import { isWebAddress, resolveMediaUrl } from '../../backend/media-url.ts';
import { useResultLost } from './lost-cards.ts';
import styles from './picture.module.css';

const kinds = {
  picture: { Icon: ImageOff, testId: 'node-picture-lost', tag: 'img' },
  clip: { Icon: VideoOff, testId: 'node-clip-lost', tag: 'video' },
  sound: { Icon: VolumeX, testId: 'node-sound-lost', tag: 'audio' },
} as const;

interface LostMediaProps {
  /** The node whose result it is. */
  id: string;
  what: keyof typeof kinds;
  url: string;
  /** The reason, if it is known. */
  reason?: string;
  /** Called when the file is there after all, for example because a synced folder has brought it. */
  onFound?(): void;
}

/** Shown in place of a picture, clip or sound whose file can't be read. A browser doesn't tell why. */
export function LostMedia({ id, what, url, reason, onFound }: LostMediaProps) {
  const { Icon, testId, tag } = kinds[what];
  useResultLost(id);
  const found = useEffectEvent(() => onFound?.());
  useEffect(() => {
    const address = resolveMediaUrl(url);
    if (!address) return;
    const look = () => {
      const media = document.createElement(tag);
      media.addEventListener(tag === 'img' ? 'load' : 'loadedmetadata', found, { once: true });
      media.src = address;
    };
    window.addEventListener('focus', look);
    return () => window.removeEventListener('focus', look);
  }, [tag, url]);
  return (
    <div className={styles.lost} data-testid={testId}>
      <Icon size={24} />
      {isWebAddress(url) ? (
        <>
          <span>This {what} is only a link, which is not loaded here.</span>
          <small className={styles.link} title={url}>
            {url}
          </small>
        </>
      ) : (
        <span>{reason ?? `This ${what} is missing from the library, or damaged.`}</span>
      )}
    </div>
  );
}
