import { Spline } from 'lucide-react';
import { useAppearance } from '../../ui/appearance.ts';
import {
  type Connector,
  handleConnectorPointerDown,
  openConnectorMenu,
} from '../gestures/connect-nodes.ts';
import styles from './connectors.module.css';

interface ConnectorButtonProps {
  side: 'left' | 'right';
  label: string;
  testId: string;
  /** The node that the connector belongs to; a connector of several nodes has none. */
  nodeId?: string;
  /** A connector without the "+" and without a menu: it can only draw a line. */
  isHandle?: boolean;
  /**
   * Always visible. Otherwise the connector may be hidden until the pointer is near, as the settings
   * say.
   */
  persistent: boolean;
  connectorOf(): Connector;
}

/** A round button from which a connection is drawn. */
export function ConnectorButton({
  side,
  label,
  testId,
  nodeId,
  isHandle,
  persistent,
  connectorOf,
}: ConnectorButtonProps) {
  const hideOnHover = useAppearance('hideConnectorsOnHover');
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
      data-shown={persistent ? 'always' : hideOnHover ? undefined : 'on-hover'}
      onPointerDown={(event) => {
        event.stopPropagation();
        handleConnectorPointerDown(event.nativeEvent, connectorOf());
      }}
      // A click by the keyboard has no press before it, so no line was started.
      onClick={(event) => event.detail === 0 && openConnectorMenu(connectorOf(), undefined, true)}
    >
      {isHandle && <Spline size={16} aria-hidden />}
    </button>
  );
}
