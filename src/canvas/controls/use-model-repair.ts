import { useLayoutEffect, useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { MORLAVEX_PROVIDER_ID } from '../../../shared/morlavex-managed-models.ts';
import { useManagedModelsTrouble } from '../../generation/available-models.ts';
import {
  findCatalogModel,
  getNodeModelId,
  type ModelSettings,
  pickModelSettings,
} from '../../generation/model-settings.ts';
import { chooseModel } from '../actions/choose-model.ts';
import { parseAspectRatio } from '../model/aspect-ratio.ts';
import { indexNodes } from '../model/node-index.ts';
import { canvas, useScene } from '../store.ts';
import type { MediaModel } from './model-groups.ts';

export const useNodeModelId = (id: string) =>
  useScene(({ nodes }) => {
    const node = indexNodes(nodes).get(id);
    return node && getNodeModelId(node);
  });

export const useNodeSettings = (id: string): ModelSettings =>
  useScene(useShallow(({ nodes }) => pickModelSettings(indexNodes(nodes).get(id) ?? {})));

/** The ratio of the first of these nodes that has one. */
export const useFirstRatio = (nodeIds: readonly string[]) =>
  useScene(({ nodes }) => {
    const index = indexNodes(nodes);
    const ratioOf = (id: string) => {
      const { resultAspectRatio, aspectRatio } = index.get(id) ?? {};
      return parseAspectRatio(resultAspectRatio) ?? parseAspectRatio(aspectRatio);
    };
    return nodeIds.map(ratioOf).find(Boolean);
  });

interface Repair<Model> {
  modelId: string | undefined;
  model: Model | undefined;
  /** The model that has to take its place. */
  replacement: Model | undefined;
  /** What the model can't take in the settings. */
  patch: ModelSettings | undefined;
  /** Why a model can't be used here, to follow its name. */
  reasonAgainst(model: Model): string;
}

/** Puts right what a node can't generate with; answers with what the person has to know of it. */
export function useModelRepair<Model extends MediaModel>(id: string, repair: Repair<Model>) {
  const { modelId, model, replacement, patch, reasonAgainst } = repair;
  const trouble = useManagedModelsTrouble();
  const [replaced, setReplaced] = useState<string>();
  useLayoutEffect(() => {
    if (replacement) {
      setReplaced(modelId);
      chooseModel(id, replacement.id, { isRepair: true });
    } else if (model && patch) canvas.mend({ kind: 'patch', id, patch });
  });

  if (!replaced) return model?.provider === MORLAVEX_PROVIDER_ID ? trouble : undefined;
  const before = findCatalogModel(replaced) as Model | undefined;
  if (!before || !model || before === model) return undefined;
  return `${before.name} ${reasonAgainst(before)}. ${model.name} takes its place.`;
}
