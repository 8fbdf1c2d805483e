import { useEffect } from 'react';
import { MORLAVEX_PROVIDER_ID } from '../../../shared/morlavex-managed-models.ts';
import { getNodeOrder } from '../../document/changes/node-order.ts';
import { indexNodes } from '../../document/node-index.ts';
import { useNodes } from '../../document/store.ts';
import { useActiveModelIds, useManagedModelsTrouble } from '../../models/available-models.ts';
import type { MediaModel } from '../../models/model-groups.ts';
import {
  describeChangedSettings,
  describeReplacement,
  forgetCorrection,
  useCorrections,
} from '../../models/node-corrections.ts';
import { useNodeFeed } from './use-node-settings.ts';

/**
 * A message about what Generate orders here: that the model or a chosen setting gave way, or that the
 * provider has a problem.
 */
export function useModelNotice(id: string, model: MediaModel | undefined) {
  const correction = useCorrections((corrections) => corrections[id]);
  const feed = useNodeFeed(id);
  const activeIds = useActiveModelIds();
  const trouble = useManagedModelsTrouble();
  const settings = useNodes((nodes) => {
    const index = indexNodes(nodes);
    const node = correction && index.get(id);
    const order = node && getNodeOrder(node, index);
    return order ? describeChangedSettings(order, correction) : '';
  });
  // The message is shown until the panel closes.
  useEffect(() => () => forgetCorrection(id), [id]);
  const replaced = correction?.model && describeReplacement(correction.model, feed, activeIds);
  const change = [replaced, settings].filter(Boolean).join(' ');
  return change || (model?.provider === MORLAVEX_PROVIDER_ID ? trouble : undefined);
}
