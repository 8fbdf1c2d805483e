import { explainInactiveModel, useActiveModelIds } from '../../generation/available-models.ts';
import type { ResolvedVideoMode } from '../../generation/video-mode.ts';
import { getInputUrl } from '../model/connected-inputs.ts';
import { parentsOf } from '../model/connections.ts';
import { indexNodes } from '../model/node-index.ts';
import { useScene } from '../store.ts';
import { useVideoSetup } from '../use-video-setup.ts';
import {
  useFirstRatio,
  useModelRepair,
  useNodeModelId,
  useNodeSettings,
} from './use-model-repair.ts';
import {
  canMakeVideo,
  getVideoChoices,
  repairVideoSettings,
  replaceVideoModel,
} from './video-choices.ts';

/** The settings of a clip and what can be chosen instead. */
export function useVideoSettings(id: string) {
  const modelId = useNodeModelId(id);
  const settings = useNodeSettings(id);
  const setup = useVideoSetup(id);
  const inputRatio = useFirstRatio(setup.inputs.map((input) => input.id));
  const activeIds = useActiveModelIds();
  const choices = getVideoChoices(modelId, setup, activeIds, inputRatio);
  // What a model makes of its inputs shows only once they hold something.
  const mayStay = useHasEmptyInput(id) && activeIds.has(choices.model?.id ?? '');
  const notice = useModelRepair(id, {
    modelId,
    model: choices.model,
    replacement: mayStay ? undefined : replaceVideoModel(choices, setup),
    patch: repairVideoSettings(settings, choices, inputRatio),
    reasonAgainst: (model) =>
      canMakeVideo(model, setup, true) ? explainInactiveModel(model) : CANNOT[setup.mode],
  });
  return { choices, settings, notice };
}

const useHasEmptyInput = (id: string) =>
  useScene(({ nodes }) => {
    const index = indexNodes(nodes);
    const node = index.get(id);
    const parents = node ? parentsOf(node, index) : [];
    return parents.some((parent) => parent.type !== 'Text' && !getInputUrl(parent));
  });

const CANNOT: Record<ResolvedVideoMode, string> = {
  'text-to-video': 'needs a connected picture',
  'image-to-video': 'doesn’t start from a picture',
  'frame-to-frame': 'doesn’t take a start and an end frame',
  reference: 'doesn’t take these references',
  extend: 'doesn’t go on from a clip',
  'video-edit': 'doesn’t edit clips',
  'draft-enhance': 'doesn’t finish drafts',
};
