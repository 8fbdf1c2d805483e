import { findLostInputs } from '../../document/inputs/lost-inputs.ts';
import { useNode, useNodes } from '../../document/store.ts';
import { quoteTitle } from '../../queue/queue-waits.ts';

/** The picture that the node is connected to but that its stack doesn't show now, with the reason. */
export function useLostInput(id: string) {
  const lost = useNodes((nodes) => findLostInputs(nodes).get(id));
  const stack = useNode(lost?.stackId ?? '');
  return (
    lost &&
    stack && {
      ...lost,
      reason: `Its input is gone: it is connected to another picture of ${quoteTitle(stack)}.`,
    }
  );
}
