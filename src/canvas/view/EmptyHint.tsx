import { useScene } from '../store.ts';
import styles from './empty-hint.module.css';

/** Says how to begin, for as long as there is nothing else to look at. */
export function EmptyHint() {
  const isEmpty = useScene(({ nodes }) => nodes.length === 0);
  if (!isEmpty) return null;
  return (
    <p className={styles.hint} data-testid="empty-hint">
      <strong>What do you want to see?</strong>
      Double-click anywhere to begin.
    </p>
  );
}
