import type { ImageModelEntry, VideoModelEntry } from '../providers.ts';
import { feedFrom } from './node-feed.ts';
import { getOrderOptions } from './orders.ts';
import { canMakeVideo } from './video-choices.ts';

/** A picture model's entry for outside agents, with only the options that can be ordered. */
export function offerImageModel(model: ImageModelEntry): ImageModelEntry {
  const options = getOrderOptions({ type: 'Image', modelId: model.id });
  return {
    ...model,
    ...measuresOf(options),
    ...(model.supportsTransparentBackground && {
      supportsTransparentBackground: options.transparentBackground.length > 0,
    }),
  };
}

/** A video model's entry for outside agents, with only the options and inputs that can be ordered. */
export function offerVideoModel(model: VideoModelEntry): VideoModelEntry {
  const options = getOrderOptions({ type: 'Video', modelId: model.id });
  return {
    ...model,
    ...measuresOf(options),
    durations: options.videoDuration as number[],
    supportsMultiImage: canMakeVideo(model, feedFrom(['Image', 'Image'])),
    ...(model.supportsVideoEdit && {
      supportsVideoEdit: canMakeVideo(model, feedFrom(['Video'], 'video-edit')),
    }),
  };
}

const measuresOf = ({ aspectRatio, resolution }: ReturnType<typeof getOrderOptions>) => ({
  aspectRatios: [...aspectRatio] as string[],
  resolutions: [...resolution] as string[],
});
