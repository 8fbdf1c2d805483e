import { Plus } from 'lucide-react';
import { startConnecting } from '../gestures/connect-nodes.ts';
import styles from './connectors.module.css';

const SIDES = [
  { side: 'left', label: 'Connect input' },
  { side: 'right', label: 'Connect output' },
] as const;

/** The two buttons beside a card from which connections are drawn. */
export function NodeConnectors({ id, isPersistent }: { id: string; isPersistent: boolean }) {
  return SIDES.map(({ side, label }) => (
    <button
      key={side}
      type="button"
      className={styles.connector}
      aria-label={label}
      data-testid={`node-connector-${side}`}
      data-node-id={id}
      data-cursor="connector"
      data-side={side}
      data-persistent={isPersistent || undefined}
      onPointerDown={(event) => startConnecting(event.nativeEvent, { nodeIds: [id], side })}
    >
      <Plus size={18} />
    </button>
  ));
}
