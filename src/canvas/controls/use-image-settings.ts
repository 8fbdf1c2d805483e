import { getImageChoices } from '../../../shared/models/image-choices.ts';
import { useActiveModelIds } from '../../models/available-models.ts';
import { useNodeFeed, useNodeSettings } from './use-node-settings.ts';

/** The settings of an image, and the choices that its model offers. */
export function useImageSettings(id: string, getChoices = getImageChoices) {
  const { modelId, ...settings } = useNodeSettings(id);
  const { inputs } = useNodeFeed(id);
  return { settings, choices: getChoices(modelId, inputs.length, useActiveModelIds()) };
}
