import {
  checkOrder,
  describeRefusal,
  getInheritedSettings,
} from '../../../shared/models/orders.ts';
import { getNodeOrder } from '../../document/changes/node-order.ts';
import { describeUnsent } from '../../document/inputs/node-feed.ts';
import type { NodeIndex } from '../../document/node-index.ts';
import { warn } from './outcome.ts';

/**
 * Tells an agent what the connections of these nodes change in their orders: the settings that the inputs
 * decide, whatever the node says, and the inputs that aren't sent.
 */
export const warnOfInputs = (nodeIds: ReadonlySet<string>, nodes: NodeIndex) =>
  [...nodeIds].flatMap((id) => {
    const node = nodes.get(id);
    const order = node && getNodeOrder(node, nodes);
    if (!order?.feed) return [];
    const decided: readonly string[] = getInheritedSettings(order);
    const reasons = [
      ...checkOrder(order)
        .filter(({ what }) => decided.includes(what))
        .map(describeRefusal),
      describeUnsent(order.feed),
    ].filter(Boolean);
    return reasons.length > 0 ? [warn('inputs', `Node ${id}: ${reasons.join(' ')}`, [id])] : [];
  });
