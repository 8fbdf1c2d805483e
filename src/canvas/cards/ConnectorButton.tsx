import { Spline } from 'lucide-react';
import { useAppearance } from '../../ui/appearance.ts';
import { type Connector, offerNewNode, startConnecting } from '../gestures/connect-nodes.ts';
import styles from './connectors.module.css';

interface ConnectorButtonProps {
  side: 'left' | 'right';
  label: string;
  testId: string;
  /** The only node that it belongs to. */
  nodeId?: string;
  /** A click adds nothing here: a line has to be drawn. */
  isHandle?: boolean;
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
  isHandle,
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
      data-handle={isHandle || undefined}
      data-shown={isPersistent ? 'always' : isHidden ? undefined : 'on-hover'}
      onPointerDown={(event) => {
        event.stopPropagation();
        startConnecting(event.nativeEvent, connectorOf());
      }}
      // The keys click without pressing.
      onClick={(event) => event.detail === 0 && offerNewNode(connectorOf(), undefined, true)}
    >
      {isHandle && <Spline size={16} aria-hidden />}
    </button>
  );
}
