import { useLayoutEffect, useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { MORLAVEX_PROVIDER_ID } from '../../../shared/morlavex-managed-models.ts';
import { findImageModel } from '../../../shared/providers.ts';
import {
  explainInactiveModel,
  useActiveModelIds,
  useManagedModelsTrouble,
} from '../../generation/available-models.ts';
import { getNodeModelId, pickModelSettings } from '../../generation/model-settings.ts';
import { chooseImageModel } from '../actions/choose-image-model.ts';
import { parseAspectRatio } from '../model/aspect-ratio.ts';
import { getConnectedInputs } from '../model/connected-inputs.ts';
import { indexNodes } from '../model/node-index.ts';
import { canvas, useScene } from '../store.ts';
import {
  getImageChoices,
  type ImageChoices,
  repairImageSettings,
  replaceImageModel,
  takesInputs,
} from './image-choices.ts';

/** The node's settings and what can be chosen instead; whatever its model can't take is mended. */
export function useImageSettings(id: string) {
  const activeModelIds = useActiveModelIds();
  const modelId = useScene(({ nodes }) => {
    const node = indexNodes(nodes).get(id);
    return node && getNodeModelId(node);
  });
  const settings = useScene(
    useShallow(({ nodes }) => pickModelSettings(indexNodes(nodes).get(id) ?? {})),
  );
  const inputRatios = useScene(useShallow(({ nodes }) => ratiosOfInputs(id, nodes)));
  const choices = getImageChoices(modelId, inputRatios.length, activeModelIds);
  const replacement = replaceImageModel(choices);
  const trouble = useManagedModelsTrouble();
  const [replaced, setReplaced] = useState<string>();

  useLayoutEffect(() => {
    if (replacement) {
      setReplaced(modelId);
      chooseImageModel(id, replacement.id, { isRepair: true });
      return;
    }
    const patch =
      choices.model && repairImageSettings(settings, choices, inputRatios.find(Boolean));
    if (patch) canvas.mend({ kind: 'patch', id, patch });
  });

  const isWaiting = choices.model?.provider === MORLAVEX_PROVIDER_ID && trouble;
  const notice = replaced ? explainReplacement(replaced, choices, inputRatios.length) : isWaiting;
  return { choices, settings, notice };
}

const ratiosOfInputs = (id: string, nodes: Parameters<typeof indexNodes>[0]) => {
  const index = indexNodes(nodes);
  const node = index.get(id);
  const inputs = node ? getConnectedInputs(node, index) : [];
  return inputs.map(
    (input) => parseAspectRatio(input.resultAspectRatio) ?? parseAspectRatio(input.aspectRatio),
  );
};

function explainReplacement(modelId: string, { model }: ImageChoices, inputCount: number) {
  const before = findImageModel(modelId);
  if (!before || !model || before === model) return undefined;
  const reason = takesInputs(before, inputCount)
    ? explainInactiveModel(before)
    : `doesn’t take ${inputCount === 1 ? 'an input picture' : 'several input pictures'}`;
  return `${before.name} ${reason}. ${model.name} takes its place.`;
}
