import { startResizing } from '../gestures/resize-card.ts';
import styles from './card.module.css';

export const ResizeHandle = ({ id }: { id: string }) => (
  <div
    className={styles.resizeHandle}
    data-testid="node-resize-handle"
    onPointerDown={(event) => {
      event.stopPropagation();
      startResizing(event.nativeEvent, id);
    }}
  />
);
