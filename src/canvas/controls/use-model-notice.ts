import { useEffect } from 'react';
import { MORLAVEX_PROVIDER_ID } from '../../../shared/morlavex-managed-models.ts';
import { useActiveModelIds, useManagedModelsTrouble } from '../../models/available-models.ts';
import type { MediaModel } from '../../models/model-groups.ts';
import {
  describeReplacement,
  forgetReplacement,
  useReplacedModels,
} from '../../models/replaced-models.ts';
import { useNodeFeed } from './use-node-settings.ts';

/** A message about the node's model: that it was replaced, or that its provider has a problem. */
export function useModelNotice(id: string, model: MediaModel | undefined) {
  const replacement = useReplacedModels((replacements) => replacements[id]);
  const feed = useNodeFeed(id);
  const activeIds = useActiveModelIds();
  const trouble = useManagedModelsTrouble();
  // The message about a replaced model is shown until the panel closes.
  useEffect(() => () => forgetReplacement(id), [id]);
  const change = replacement && describeReplacement(replacement, feed, activeIds);
  return change ?? (model?.provider === MORLAVEX_PROVIDER_ID ? trouble : undefined);
}
