import { rememberLastModelForType, rememberModelSettings } from '../../generation/model-memory.ts';
import {
  getNodeModelId,
  pickModelSettings,
  switchModelKeepingVariant,
} from '../../generation/model-settings.ts';
import { settingsForImageModel } from '../controls/image-choices.ts';
import { getConnectedInputs } from '../model/connected-inputs.ts';
import { indexNodes } from '../model/node-index.ts';
import { canvas } from '../store.ts';

interface Options {
  /** The model before it can't be used here any more: no choice of the person, nothing to undo. */
  isRepair?: boolean;
}

/** Gives a picture another model, with as much of its settings as that one knows. */
export function chooseImageModel(id: string, modelId: string, { isRepair = false }: Options = {}) {
  const node = canvas.getNode(id);
  if (!node) return;
  const imageModel = switchModelKeepingVariant(getNodeModelId(node), modelId);
  const inputCount = getConnectedInputs(node, indexNodes(canvas.getState().nodes)).length;
  const settings = settingsForImageModel(imageModel, inputCount, pickModelSettings(node));
  const change = { kind: 'patch', id, patch: { imageModel, ...settings } } as const;
  if (isRepair) canvas.mend(change);
  else canvas.edit(change);
  rememberLastModelForType('Image', imageModel);
  rememberModelSettings(imageModel, settings);
}
