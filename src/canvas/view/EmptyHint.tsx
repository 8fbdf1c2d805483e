import { useNodes } from '../../document/store.ts';
import { useOpenView } from '../../ui/open-view.ts';
import { useIsCanvasAtRest } from './at-rest.ts';
import styles from './empty-hint.module.css';

/** Says how to begin, for as long as there is nothing else to look at. */
export function EmptyHint() {
  const isEmpty = useNodes((nodes) => nodes.length === 0);
  const isAtRest = useIsCanvasAtRest();
  // Its panel has words of its own, and would cover half of these.
  const isTalking = useOpenView((view) => view.isAssistantOpen);
  if (!isEmpty || !isAtRest || isTalking) return null;
  return (
    <p className={styles.hint} data-testid="empty-hint">
      <strong>What do you want to see?</strong>
      Double-click anywhere, or press Enter, to begin.
    </p>
  );
}
