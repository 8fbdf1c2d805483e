import { Failure } from '../failure.ts';
import { findVideoModel, type VideoModelEntry } from '../providers.ts';
import { snapNumberOption, snapOption } from './nearest-option.ts';
import { feedFrom } from './node-feed.ts';
import { getKeptOfSource } from './orders.ts';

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
 * The settings of an edit or an extension. What the model takes from its source is told as the source
 * has it, whatever else was set. Throws for a source that is too long, before it costs anything.
 */
export function takeSettingsFromSource(order: ClipChange, source?: ClipMeasures): ClipSettings {
  const { modelId, videoMode, aspectRatio, resolution, duration } = order;
  const model = findVideoModel(modelId);
  if (!model) return { aspectRatio, resolution, duration };
  if (source) refuseLongSource(model, order, source);
  const feed = feedFrom(['Video'], videoMode === 'extend' ? undefined : videoMode);
  const kept = getKeptOfSource({ type: 'Video', modelId, feed });
  const { width, height, seconds } = source ?? {};
  const shape = source && `${width}:${height}`;
  const size = source && `${Math.min(source.width, source.height)}p`;
  const choosesShape = model.aspectRatios.find((ratio) => /^(?:auto|adaptive)$/i.test(ratio));
  return {
    aspectRatio: kept.includes('aspectRatio')
      ? (choosesShape ?? (shape ? snapOption(shape, model.aspectRatios) : aspectRatio))
      : aspectRatio,
    resolution: kept.includes('resolution')
      ? size && snapOption(size, model.resolutions)
      : resolution,
    duration: kept.includes('videoDuration')
      ? seconds && snapNumberOption(Math.round(seconds), model.durations)
      : countsWhole(model) && videoMode === 'extend'
        ? seconds && Math.round(seconds) + (duration ?? DEFAULT_SECONDS)
        : duration,
  };
}

/** Whether the length of an extension is that of the whole clip, and not of its new part. */
const countsWhole = ({ id }: VideoModelEntry) => id.endsWith('-seedance-2-5');

/** The longest clip that a model edits whole. */
function longestEdit({ id, durations }: VideoModelEntry) {
  if (id === 'kie-gemini-omni-video') return 10;
  return id.includes('-minimax-h3') ? Math.max(...durations) : Number.POSITIVE_INFINITY;
}

/** The longest clip that extending can lead to. */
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
