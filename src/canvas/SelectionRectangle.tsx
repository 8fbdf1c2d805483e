/*
 * Draws the selection box while the gesture store has one.
 */
import { useGestures } from './activity/gesture-store.ts';
import styles from './surface.module.css';

export function SelectionRectangle() {
  const box = useGestures(({ selectionBox }) => selectionBox);
  if (!box) return null;
  // A drag can go in any direction: from x 300 to 120, `left` is 120 and `width` 180.
  const { start, end } = box;
  return (
    <div className={styles.selecting}>
      <div
        className={styles.selectionRectangle}
        style={{
          left: Math.min(start.x, end.x),
          top: Math.min(start.y, end.y),
          width: Math.abs(end.x - start.x),
          height: Math.abs(end.y - start.y),
        }}
      />
    </div>
  );
}
