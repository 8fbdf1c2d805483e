/*
 * Lets a person resize a card by pointer or keyboard, handing the native events on with the card's
 * id.
 */
import { resizeByKey, startResizing } from '../gestures/resize-card.ts';
import styles from './card.module.css';

export const ResizeHandle = ({ id }: { id: string }) => (
  <button
    type="button"
    className={styles.resizeHandle}
    aria-label="Resize node"
    data-testid="node-resize-handle"
    onPointerDown={(event) => {
      // Keeps the press from also reaching the pointer handlers of the elements around the handle.
      event.stopPropagation();
      startResizing(event.nativeEvent, id);
    }}
    onKeyDown={(event) => resizeByKey(event.nativeEvent, id)}
  />
);
