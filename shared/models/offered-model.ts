import type { ImageModelEntry, VideoModelEntry } from '../providers.ts';
import { feedFrom } from './node-feed.ts';
import { getOrderOptions } from './orders.ts';
import { canMakeVideo } from './video-choices.ts';

/** The entry of a picture model for whoever has no window: without the options that nobody is offered. */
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

/** The same for clips, and without the inputs that the service has no place for. */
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
