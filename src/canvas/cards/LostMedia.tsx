import { ImageOff, VideoOff, VolumeX } from 'lucide-react';
import { isWebAddress } from '../../backend/media-url.ts';
import styles from './picture.module.css';

const kinds = {
  picture: { Icon: ImageOff, testId: 'node-picture-lost' },
  clip: { Icon: VideoOff, testId: 'node-clip-lost' },
  sound: { Icon: VolumeX, testId: 'node-sound-lost' },
};

interface LostMediaProps {
  what: keyof typeof kinds;
  url: string;
}

/** Shown in place of a picture, clip or sound whose file can't be read. A browser doesn't tell why. */
export function LostMedia({ what, url }: LostMediaProps) {
  const { Icon, testId } = kinds[what];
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
        <span>This {what} is missing from the library, or damaged.</span>
      )}
    </div>
  );
}
