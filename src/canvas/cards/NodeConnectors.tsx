import { Plus } from 'lucide-react';
import { memo } from 'react';
import { useAppearance } from '../../ui/appearance.ts';
import { startConnecting } from '../gestures/connect-nodes.ts';
import styles from './connectors.module.css';

const SIDES = [
  { side: 'left', label: 'Connect input' },
  { side: 'right', label: 'Connect output' },
] as const;

interface NodeConnectorsProps {
  id: string;
  isPersistent: boolean;
}

/** The two buttons beside a card from which connections are drawn. */
export const NodeConnectors = memo(function NodeConnectors({
  id,
  isPersistent,
}: NodeConnectorsProps) {
  const isHidden = useAppearance('hideConnectorsOnHover');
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
      data-shown={isPersistent ? 'always' : isHidden ? undefined : 'on-hover'}
      onPointerDown={(event) => startConnecting(event.nativeEvent, { nodeIds: [id], side })}
    >
      <Plus size={18} />
    </button>
  ));
});
