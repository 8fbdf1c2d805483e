import { Plus } from 'lucide-react';
import { useAppearance } from '../../ui/appearance.ts';
import { type Connector, startConnecting } from '../gestures/connect-nodes.ts';
import styles from './connectors.module.css';

interface ConnectorButtonProps {
  side: 'left' | 'right';
  label: string;
  testId: string;
  /** The only node that it belongs to. */
  nodeId?: string;
  /** Otherwise it shows with the pointer near, where the person wants that. */
  isPersistent: boolean;
  connectorOf(): Connector;
}

/** A round button from which a connection is drawn. */
export function ConnectorButton({
  side,
  label,
  testId,
  nodeId,
  isPersistent,
  connectorOf,
}: ConnectorButtonProps) {
  const isHidden = useAppearance('hideConnectorsOnHover');
  return (
    <button
      type="button"
      className={styles.connector}
      aria-label={label}
      data-testid={testId}
      data-node-id={nodeId}
      data-cursor="connector"
      data-side={side}
      data-shown={isPersistent ? 'always' : isHidden ? undefined : 'on-hover'}
      onPointerDown={(event) => {
        event.stopPropagation();
        startConnecting(event.nativeEvent, connectorOf());
      }}
    >
      <Plus size={18} />
    </button>
  );
}
