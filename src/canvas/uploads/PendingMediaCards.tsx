/*
 * Draws a card for each awaited medium once it has a place, and passes its upload share on to the
 * progress bar and label.
 */
import { type PendingMedium, useCanvasPendingMedia } from '../activity/pending-media.ts';
import styles from './pending-media.module.css';

/** A placeholder card for each file that is being uploaded, where its node will stand. */
export const PendingMediaCards = () =>
  useCanvasPendingMedia().map((one) => one.place && <ComingCard key={one.id} {...one} />);

function ComingCard({ name, share, place, size }: PendingMedium) {
  // At a share of 0.426 the label says 43%. From 1 on, the bar gets no value, which makes it
  // indeterminate.
  const isSent = share >= 1;
  return (
    <div
      className={styles.card}
      style={{ left: place?.x, top: place?.y, ...size }}
      data-testid="coming-media"
    >
      <span className={styles.name}>{name}</span>
      <progress
        className={styles.progress}
        aria-label={`Bringing in ${name}`}
        value={isSent ? undefined : share}
      />
      <small>{isSent ? 'Preparing' : `${Math.round(share * 100)}%`}</small>
    </div>
  );
}
