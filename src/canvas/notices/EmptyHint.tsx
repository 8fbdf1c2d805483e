import { useNodes } from '../../document/store.ts';
import { useOpenView } from '../../ui/open-view.ts';
import { useIsCanvasAtRest } from './at-rest.ts';
import styles from './empty-hint.module.css';

/** Tells how to begin, or that the last canvas is being opened, while there is nothing else to see. */
export function EmptyHint({ isOpening }: { isOpening: boolean }) {
  const isEmpty = useNodes((nodes) => nodes.length === 0);
  const isAtRest = useIsCanvasAtRest();
  // The open assistant has its own greeting, and would cover half of this one.
  const isTalking = useOpenView((view) => view.isChatOpen);
  if (!isEmpty || !isAtRest || isTalking) return null;
  if (isOpening) {
    return (
      <p className={`${styles.hint} ${styles.opening}`} role="status" data-testid="opening-hint">
        Opening your canvas…
      </p>
    );
  }
  return (
    <p className={styles.hint} data-testid="empty-hint">
      <strong>What do you want to see?</strong>
      Double-click anywhere, or press Enter, to begin.
    </p>
  );
}
