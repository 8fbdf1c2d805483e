import { createBlankNode } from '../../document/node-factory.ts';
import { getNodeHeight, getNodeWidth } from '../../document/places/node-size.ts';
import styles from './pending-media.module.css';
import { type PendingMedium, useCanvasPendingMedia } from './pending-media.ts';

/** A placeholder card for each file that is being uploaded, where its node will stand. */
export const PendingMediaCards = () =>
  useCanvasPendingMedia().map((one) => one.place && <ComingCard key={one.id} {...one} />);

const SIZES = Object.fromEntries(
  Object.entries({ image: 'Image', video: 'Video', audio: 'Audio' } as const).map(
    ([kind, type]) => {
      const node = { ...createBlankNode('Text', 0, 0), type };
      return [kind, { width: getNodeWidth(node), height: getNodeHeight(node) }];
    },
  ),
);

function ComingCard({ name, kind, share, place }: PendingMedium) {
  const isSent = share >= 1;
  return (
    <div
      className={styles.card}
      style={{ left: place?.x, top: place?.y, ...SIZES[kind] }}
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
