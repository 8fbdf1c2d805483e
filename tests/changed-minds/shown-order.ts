import { labelOfResolution } from '../../shared/catalog/resolution-labels.ts';
import type { ImageModelEntry, VideoModelEntry } from '../../shared/catalog/types.ts';
import { findClosestAspectRatioOption } from '../../shared/models/nearest-option.ts';
import { isMotionControlModel } from '../../shared/models/video-mode.ts';
import { IMAGE_MODELS, VIDEO_MODELS } from '../../shared/providers.ts';
import { toImageSizeParameter } from '../../src/generation/image-request.ts';
import { findControl, type SeenModel, type SeenPanel } from './seen.ts';

export type Model = ImageModelEntry | VideoModelEntry;

/** What a person knows beside what the window shows. */
export interface Knowledge {
  /** The provider beside whose name each drawing stands in the list of models. */
  marks: ReadonlyMap<string, string>;
  /** The clips that the cards show, by the ids of the cards. */
  clips: ReadonlyMap<string, string>;
  /** The sounds on the canvas, by the ids of their cards. */
  sounds: ReadonlyMap<string, string>;
}

/** The model that a person takes this for: its name, and the account that its mark stands for. */
export function recognizeModel(seen: SeenModel, { marks }: Knowledge): Model | undefined {
  const models: readonly Model[] = seen.label.startsWith('Video') ? VIDEO_MODELS : IMAGE_MODELS;
  const provider = marks.get(seen.mark);
  const found = models.filter((model) => model.name === seen.name && model.provider === provider);
  if (found.length > 1) throw new Error(`${found.map(({ id }) => id)} look the same.`);
  return found[0];
}

/** The order that a panel shows, with nothing in it that can't be seen in the window. */
export function readShownOrder(panel: SeenPanel, knowledge: Knowledge): Record<string, unknown> {
  const model = recognizeModel(panel.model, knowledge);
  if (!model) throw new Error(`Nobody knows who is paid for ${panel.model.name}.`);
  const find = (name: string) => findControl(panel, name);
  const text = (name: string) => find(name)?.text;
  const prompt = [...panel.texts, panel.words]
    .map((words) => words.trim())
    .filter((words, place, all) => words && all.indexOf(words) === place)
    .join('\n\n');
  const shown = {
    prompt,
    resolution:
      model.resolutions.find((one) => labelOfResolution(model.id, one) === text('resolution')) ??
      text('resolution'),
    webSearch: find('web-search-toggle')?.isOn,
  };
  return withoutEmpty(
    'durations' in model
      ? { ...shown, ...readClipOrder(panel, model, knowledge) }
      : {
          ...shown,
          imageModel: model.id,
          aspectRatio: toImageSizeParameter(text('aspect-ratio'), model.id),
          imageQuality: { Low: 'low', Med: 'medium' }[text('image-quality-toggle') ?? ''],
          thinkingLevel:
            find('thinking-toggle') && (find('thinking-toggle')?.isOn ? 'high' : 'low'),
          transparentBackground: find('transparent-background-toggle')?.isOn,
          variations: Number(text('variations')?.slice(1) ?? 1),
          ...(panel.inputs.length > 0 && {
            imageBase64: panel.inputs.map(({ picture }) => picture),
          }),
        },
  );
}

function readClipOrder(panel: SeenPanel, model: VideoModelEntry, knowledge: Knowledge) {
  const text = (name: string) => findControl(panel, name)?.text;
  const fast = panel.controls.some(({ testId, isOn }) => testId.endsWith('-fast-toggle') && isOn);
  const isFast = (alias: string) => /-wan-3-prime$|-minimax-h3-max-turbo$/.test(alias);
  return {
    videoModel: (fast && model.aliases?.find(isFast)) || model.id,
    aspectRatio: text('aspect-ratio'),
    duration: text('duration') && Number.parseInt(text('duration')!, 10),
    generateAudio: findControl(panel, 'audio-toggle')?.isOn,
    ...readUse(panel, model, knowledge),
  };
}

/** The fields of an order that hold its inputs. */
export const INPUT_FIELDS = [
  'videoMode',
  'imageBase64',
  'lastFrameBase64',
  'referenceImages',
  'referenceVideos',
  'referenceAudios',
  'motionReferenceUrl',
];

/** How a clip uses its inputs, from the names that its card gives them. */
function readUse(
  { inputs, sounds }: SeenPanel,
  model: VideoModelEntry,
  { clips, sounds: known }: Knowledge,
) {
  const named = (start: string) => inputs.filter(({ label }) => label.startsWith(start));
  const pictures = (start: string) => named(start).map(({ picture = '' }) => picture);
  const [first] = inputs;
  const clip = clips.get(first?.id ?? '');
  if (first?.label === 'Edit Source') return { videoMode: 'video-edit', motionReferenceUrl: clip };
  if (first?.label === 'Source Video') {
    return model.supportsVideoExtend
      ? { videoMode: 'extend', motionReferenceUrl: clip }
      : { videoMode: 'standard', imageBase64: first.picture, aspectRatio: shapeOf(clip, model) };
  }
  const [[start], [end]] = [pictures('Start Frame'), pictures('End Frame')];
  if (start) {
    const videoMode = end ? 'frame-to-frame' : 'standard';
    return { videoMode, imageBase64: start, lastFrameBase64: end };
  }
  if (inputs.length + sounds.length === 0) return { videoMode: 'standard' };
  const [images, films] = [pictures('Image'), named('Video').map(({ id }) => clips.get(id))];
  if (isMotionControlModel(model.id)) {
    return { videoMode: 'motion-control', imageBase64: images[0], motionReferenceUrl: films[0] };
  }
  return {
    videoMode: 'reference',
    referenceImages: images,
    referenceVideos: films,
    referenceAudios: sounds.map((id) => known.get(id)),
  };
}

/** What goes on from a clip has its shape, as far as the model can. */
function shapeOf(clip = '', { aspectRatios }: VideoModelEntry) {
  const [, width, height] = /(\d+)x(\d+)x[\d.]+$/.exec(atob(clip.split(',')[1] ?? '')) ?? [];
  return findClosestAspectRatioOption(Number(width) / Number(height), aspectRatios, '16:9');
}

const withoutEmpty = (fields: Record<string, unknown>) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined));
