import { useLayoutEffect, useRef } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { type ModelSettings, pickModelSettings } from '../../../shared/generation-settings.ts';
import { getNodeModelId } from '../../../shared/models/model-settings.ts';
import type { NodeFeed } from '../../../shared/models/node-feed.ts';
import { withRepairedSettings } from '../../document/changes/find-repair.ts';
import { getNodeFeed } from '../../document/inputs/node-feed.ts';
import { mendNodeAtRest } from '../../document/mend-nodes.ts';
import { indexNodes } from '../../document/node-index.ts';
import { canvas, useNodes, useScene } from '../../document/store.ts';
import { useActiveModelIds } from '../../models/available-models.ts';

interface NodeSettings extends ModelSettings {
  modelId?: string;
}

/**
 * The model and settings that the next generation will use. The stored ones may name a model that is no
 * longer available, and are corrected when the node is at rest.
 */
export function useNodeSettings(id: string): NodeSettings {
  const activeIds = useActiveModelIds();
  const settings = useScene(
    useShallow(({ nodes }): NodeSettings => {
      const index = indexNodes(nodes);
      const node = index.get(id);
      if (!node) return {};
      const running = withRepairedSettings(node, index, activeIds);
      return { modelId: getNodeModelId(running), ...pickModelSettings(running) };
    }),
  );
  useLayoutEffect(() => mendNodeAtRest(canvas, id, activeIds));
  return settings;
}

const WORDS: NodeFeed = { mode: 'text-to-video', inputs: [] };

/** What the node will be made from. The object stays the same while its content does. */
export function useNodeFeed(id: string): NodeFeed {
  const last = useRef(WORDS);
  return useNodes((nodes) => {
    const index = indexNodes(nodes);
    const node = index.get(id);
    const next = node ? getNodeFeed(node, index) : WORDS;
    if (JSON.stringify(next) !== JSON.stringify(last.current)) last.current = next;
    return last.current;
  });
}
