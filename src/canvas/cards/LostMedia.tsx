import { ImageOff, VideoOff } from 'lucide-react';
import styles from './picture.module.css';

const kinds = {
  picture: { Icon: ImageOff, testId: 'node-picture-lost' },
  clip: { Icon: VideoOff, testId: 'node-clip-lost' },
};

/** Stands where something was that has left the library. */
export function LostMedia({ what }: { what: keyof typeof kinds }) {
  const { Icon, testId } = kinds[what];
  return (
    <div className={styles.lost} data-testid={testId}>
      <Icon size={24} />
      <span>This {what} is no longer in the library.</span>
    </div>
  );
}
