import { Failure } from '../failure.ts';
import { findVideoModel, type VideoModelEntry } from '../providers.ts';
import { findCoveringSize, snapNumberOption, snapOption } from './nearest-option.ts';
import { feedFrom } from './node-feed.ts';
import { getInheritedSettings, isAutomatic } from './orders.ts';

export interface ClipMeasures {
  seconds: number;
  width: number;
  height: number;
}

interface ClipSettings {
  aspectRatio: string | undefined;
  resolution: string | undefined;
  duration: number | undefined;
}

interface ClipChange extends Partial<ClipSettings> {
  modelId: string;
  videoMode: 'video-edit' | 'extend';
}

const DEFAULT_SECONDS = 5;

/**
 * The settings for editing or extending a clip. Those that the model takes from its source are replaced
 * by the source's own. Throws before anything is paid if the source is too long.
 */
export function takeSettingsFromSource(order: ClipChange, source?: ClipMeasures): ClipSettings {
  const { modelId, videoMode, aspectRatio, resolution, duration } = order;
  const model = findVideoModel(modelId);
  if (!model) return { aspectRatio, resolution, duration };
  if (source) refuseLongSource(model, order, source);
  const feed = feedFrom(['Video'], videoMode === 'extend' ? undefined : videoMode);
  const kept = getInheritedSettings({ type: 'Video', modelId, feed });
  const { width, height, seconds } = source ?? {};
  const shape = source && `${width}:${height}`;
  const choosesShape = model.aspectRatios.find(isAutomatic);
  return {
    aspectRatio: kept.includes('aspectRatio')
      ? (choosesShape ?? (shape ? snapOption(shape, model.aspectRatios) : aspectRatio))
      : aspectRatio,
    resolution: kept.includes('resolution')
      ? source && findCoveringSize(Math.min(source.width, source.height), model.resolutions)
      : resolution,
    duration: kept.includes('videoDuration')
      ? seconds && snapNumberOption(Math.round(seconds), model.durations)
      : countsWholeClip(model) && videoMode === 'extend'
        ? seconds && Math.round(seconds) + (duration ?? DEFAULT_SECONDS)
        : duration,
  };
}

/** Whether the duration of an extension means the whole clip instead of its new part. */
const countsWholeClip = ({ id }: VideoModelEntry) => id.endsWith('-seedance-2-5');

/** The longest clip that a model can edit, in seconds. */
function longestEdit({ id, durations }: VideoModelEntry) {
  if (id === 'kie-gemini-omni-video') return 10;
  return id.includes('-minimax-h3') ? Math.max(...durations) : Number.POSITIVE_INFINITY;
}

/** The longest clip that an extension can result in, in seconds. */
function longestExtended({ id }: VideoModelEntry) {
  if (id === 'vertex-gemini-omni') return 40;
  return /seedance-2-5|gemini-omni/.test(id) ? 30 : Number.POSITIVE_INFINITY;
}

function refuseLongSource(
  model: VideoModelEntry,
  { videoMode, duration = DEFAULT_SECONDS }: ClipChange,
  source: ClipMeasures,
) {
  const seconds = Math.round(source.seconds);
  const isEdit = videoMode === 'video-edit';
  const most = isEdit ? longestEdit(model) : longestExtended(model);
  if ((isEdit ? seconds : seconds + duration) <= most) return;
  const limit = isEdit
    ? `edits clips of up to ${most} seconds`
    : `extends clips to ${most} seconds in all`;
  const advice = isEdit ? 'Trim it first.' : 'Choose a shorter duration, or trim it first.';
  throw new Failure(`${model.name} ${limit}, and this one has ${seconds}. ${advice}`, {
    statusCode: 400,
  });
}
