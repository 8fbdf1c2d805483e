import { useShallow } from 'zustand/react/shallow';
import { explainInactiveModel, useActiveModelIds } from '../../generation/available-models.ts';
import { getConnectedInputs } from '../model/connected-inputs.ts';
import { indexNodes } from '../model/node-index.ts';
import { useScene } from '../store.ts';
import {
  getImageChoices,
  repairImageSettings,
  replaceImageModel,
  takesInputs,
} from './image-choices.ts';
import {
  useFirstRatio,
  useModelRepair,
  useNodeModelId,
  useNodeSettings,
} from './use-model-repair.ts';

/** The settings of a picture and what can be chosen instead. */
export function useImageSettings(id: string) {
  const modelId = useNodeModelId(id);
  const settings = useNodeSettings(id);
  const inputIds = useScene(
    useShallow(({ nodes }) => {
      const index = indexNodes(nodes);
      const node = index.get(id);
      return node ? getConnectedInputs(node, index).map((input) => input.id) : [];
    }),
  );
  const inputRatio = useFirstRatio(inputIds);
  const inputCount = inputIds.length;
  const choices = getImageChoices(modelId, inputCount, useActiveModelIds());
  const notice = useModelRepair(id, {
    modelId,
    model: choices.model,
    replacement: replaceImageModel(choices),
    patch: repairImageSettings(settings, choices, inputRatio),
    reasonAgainst: (model) =>
      takesInputs(model, inputCount)
        ? explainInactiveModel(model)
        : `doesn’t take ${inputCount === 1 ? 'an input picture' : 'several input pictures'}`,
  });
  return { choices, settings, notice };
}
