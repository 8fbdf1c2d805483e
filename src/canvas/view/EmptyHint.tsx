import { useOpenView } from '../../document/open-view.ts';
import { useNodes } from '../../document/store.ts';
import { usePlacing } from '../blueprints/placing.ts';
import { useOpenMenu } from '../menus/menu-store.ts';
import { useAwaitedMedia } from '../uploads/coming-media.ts';
import styles from './empty-hint.module.css';

/** Says how to begin, for as long as there is nothing else to look at. */
export function EmptyHint() {
  const isEmpty = useNodes((nodes) => nodes.length === 0);
  const isAwaited = useAwaitedMedia().length > 0;
  const isInHand = usePlacing(({ blueprint }) => blueprint !== undefined);
  const isChoosing = useOpenMenu(({ menu }) => menu !== undefined);
  // Its panel has words of its own, and would cover half of these.
  const isTalking = useOpenView((view) => view.isAssistantOpen);
  if (!isEmpty || isAwaited || isInHand || isChoosing || isTalking) return null;
  return (
    <p className={styles.hint} data-testid="empty-hint">
      <strong>What do you want to see?</strong>
      Double-click anywhere, or press Enter, to begin.
    </p>
  );
}
