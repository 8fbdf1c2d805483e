/*
 * Renders one connector button for each entry of a fixed list of sides, passing the node's id and
 * the persistent flag through.
 */
import { memo } from 'react';
import { ConnectorButton } from './ConnectorButton.tsx';

/**
 * The const assertion keeps each side as the literal 'left' or 'right' instead of a plain string.
 */
const SIDES = [
  { side: 'left', label: 'Connect input' },
  { side: 'right', label: 'Connect output' },
] as const;

interface NodeConnectorsProps {
  id: string;
  persistent: boolean;
}

/** The connector buttons on the left and right side of a card. */
export const NodeConnectors = memo(function NodeConnectors({
  id,
  persistent,
}: NodeConnectorsProps) {
  // The connector is described by a function, so its object is built when the button calls for it,
  // with this node as the sole id.
  return SIDES.map(({ side, label }) => (
    <ConnectorButton
      key={side}
      side={side}
      label={label}
      testId={`node-connector-${side}`}
      nodeId={id}
      persistent={persistent}
      connectorOf={() => ({ nodeIds: [id], side })}
    />
  ));
});
