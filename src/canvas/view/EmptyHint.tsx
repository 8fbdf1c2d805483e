import { useNodes } from '../../document/store.ts';
import { usePlacing } from '../blueprints/placing.ts';
import { useAwaitedMedia } from '../uploads/coming-media.ts';
import styles from './empty-hint.module.css';

/** Says how to begin, for as long as there is nothing else to look at. */
export function EmptyHint() {
  const isEmpty = useNodes((nodes) => nodes.length === 0);
  const isAwaited = useAwaitedMedia().length > 0;
  const isInHand = usePlacing(({ blueprint }) => blueprint !== undefined);
  if (!isEmpty || isAwaited || isInHand) return null;
  return (
    <p className={styles.hint} data-testid="empty-hint">
      <strong>What do you want to see?</strong>
      Double-click anywhere, or press Enter, to begin.
    </p>
  );
}
