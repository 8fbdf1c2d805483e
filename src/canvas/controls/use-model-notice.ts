/*
 * Compares what a node would order now with what was chosen for it, and turns the difference into
 * a message. The node is repaired for the active models first, then its order is derived from the
 * repaired node.
 */
import { asChosen } from '../../../shared/models/node-choice.ts';
import { MORLAVEX_PROVIDER_ID } from '../../../shared/morlavex-managed-models.ts';
import { withRepairedSettings } from '../../document/changes/find-repair.ts';
import { getNodeOrder } from '../../document/changes/node-order.ts';
import { getNodeFeed } from '../../document/inputs/node-feed.ts';
import { indexNodes } from '../../document/node-index.ts';
import { useNodes } from '../../document/store.ts';
import { useActiveModelIds, useManagedModelsTrouble } from '../../models/available-models.ts';
import { describeReplacements } from '../../models/describe-replacements.ts';
import type { MediaModel } from '../../models/model-groups.ts';

/**
 * A message about what Generate orders here: that it isn't the chosen model or setting for the moment, or
 * that the provider has a problem.
 */
export function useModelNotice(id: string, model: MediaModel | undefined) {
  const activeIds = useActiveModelIds();
  const trouble = useManagedModelsTrouble();
  const replaced = useNodes((nodes) => {
    const index = indexNodes(nodes);
    const node = index.get(id);
    const shown = node && withRepairedSettings(node, index, activeIds);
    const order = shown && getNodeOrder(shown, index);
    if (!order) return '';
    // The order comes from the repaired node, but the feed from the node as chosen, so the two can
    // differ in what they describe.
    const feed = getNodeFeed(asChosen(shown), index);
    return describeReplacements({ ...order, feed }, shown.choice, activeIds);
  });
  // A replacement takes precedence. Trouble with the managed models is shown only for a model of
  // their own provider, and not while `model` is undefined.
  return replaced || (model?.provider === MORLAVEX_PROVIDER_ID ? trouble : undefined);
}
