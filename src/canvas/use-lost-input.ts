import { findLostInputs } from '../document/inputs/lost-inputs.ts';
import { useNode, useNodes } from '../document/store.ts';
import { nameOf } from '../queue/queue-waits.ts';

/** The picture that the node was connected to and that is not shown now, with why it is gone. */
export function useLostInput(id: string) {
  const lost = useNodes((nodes) => findLostInputs(nodes).get(id));
  const stack = useNode(lost?.stackId ?? '');
  return (
    lost &&
    stack && {
      ...lost,
      reason: `Its input is gone: it is connected to another picture of ${nameOf(stack)}.`,
    }
  );
}
