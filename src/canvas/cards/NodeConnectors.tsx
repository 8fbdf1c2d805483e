import { memo } from 'react';
import { ConnectorButton } from './ConnectorButton.tsx';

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
  return SIDES.map(({ side, label }) => (
    <ConnectorButton
      key={side}
      side={side}
      label={label}
      testId={`node-connector-${side}`}
      nodeId={id}
      isPersistent={isPersistent}
      connectorOf={() => ({ nodeIds: [id], side })}
    />
  ));
});
