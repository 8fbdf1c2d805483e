import { explainInactiveModel, useActiveModelIds } from '../../generation/available-models.ts';
import type { ResolvedVideoMode } from '../../generation/video-mode.ts';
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
  const choices = getVideoChoices(modelId, setup, useActiveModelIds(), inputRatio);
  const notice = useModelRepair(id, {
    modelId,
    model: choices.model,
    replacement: replaceVideoModel(choices, setup),
    patch: repairVideoSettings(settings, choices, inputRatio),
    reasonAgainst: (model) =>
      canMakeVideo(model, setup, true) ? explainInactiveModel(model) : CANNOT[setup.mode],
  });
  return { choices, settings, notice };
}

const CANNOT: Record<ResolvedVideoMode, string> = {
  'text-to-video': 'needs a connected picture',
  'image-to-video': 'doesn’t start from a picture',
  'frame-to-frame': 'doesn’t take a start and an end frame',
  reference: 'doesn’t take these references',
  extend: 'doesn’t go on from a clip',
  'video-edit': 'doesn’t edit clips',
  'draft-enhance': 'doesn’t finish drafts',
};
