/*
 * Decides whether the target's model can take one more source beside the inputs it already has,
 * and answers the objection as text. The limits are compared with the whole set of inputs, not
 * with the new one alone. Image targets only have their pictures counted. Video targets go one of
 * three ways: fixed limits for motion control, the model's reference limits once the mix of inputs
 * calls for references, or else the rules for frames.
 */
import type { CanvasCapabilities, VideoCapability } from '../../../shared/agent/canvas-context.ts';
import { MAX_CONNECTED_INPUTS } from '../../../shared/catalog/common.ts';
import { isMotionControlModel } from '../../../shared/models/video-mode.ts';
import {
  isAudioNodeType,
  isReferenceNodeType,
  isVideoNode,
  type WorkflowNode,
} from '../../../shared/workflow-node.ts';
import { parentsOf } from '../inputs/connections.ts';
import type { NodeIndex } from '../node-index.ts';
import { findCapability } from './patch-rules.ts';

/**
 * The reason why the target's model can't use the source together with the other inputs; undefined if it
 * can.
 */
export function validateConnectionInputs(
  source: WorkflowNode,
  target: WorkflowNode,
  nodes: NodeIndex,
  { imageModels, videoModels }: CanvasCapabilities,
): string | undefined {
  // The Set keeps a source that is already connected from being counted twice. It compares
  // objects, so the source has to be the same object that parentsOf finds.
  const inputs = [...new Set([...parentsOf(target, nodes), source])];
  if (target.type === 'Image' && source.type === 'Image') {
    const modelId = target.imageModel || target.model;
    const model = imageModels.find(({ id }) => id === modelId);
    // The source is an image itself, so the count is at least 1. With one picture connected
    // already, a new one makes 2, and the model has to support several.
    const count = inputs.filter(({ type }) => type === 'Image').length;
    return refusePictures(`Image model "${model?.id ?? target.model}"`, count, {
      one: model?.supportsImageToImage,
      several: model?.supportsMultiImage,
    });
  }
  if (target.type !== 'Video') return undefined;
  const model = findCapability(videoModels, target.videoModel || target.model);
  // The fixed limits are spread last, so that they replace what the model states about reference
  // images and videos. Its other fields, such as the total, stay in force.
  return model && isMotionControlModel(model.id)
    ? refuseReferences(target, countInputs(inputs), { ...model, ...MOTION_CONTROL_INPUTS })
    : refuseVideoInputs(source, target, inputs, model);
}

/** The inputs for motion control: a clip with the movement, and a picture of the character. */
const MOTION_CONTROL_INPUTS = {
  supportsReferenceImages: true,
  maxReferenceImages: 1,
  supportsReferenceVideos: true,
  maxReferenceVideos: 1,
};

/** A model without information about this takes one picture, but not several. */
function refusePictures(name: string, count: number, takes: { one?: boolean; several?: boolean }) {
  if (count === 1 && takes.one === false) return `${name} does not support image input`;
  return count > 1 && !takes.several ? `${name} does not support multiple image inputs` : undefined;
}

interface InputCounts {
  images: number;
  videos: number;
  audios: number;
}

function refuseVideoInputs(
  source: WorkflowNode,
  target: WorkflowNode,
  inputs: readonly WorkflowNode[],
  model: VideoCapability | undefined,
) {
  const counts = countInputs(inputs, model);
  if (usesReferences(target, counts, model)) return refuseReferences(target, counts, model);
  const name = `Video model "${model?.id ?? target.model}"`;
  if (source.type === 'Image') {
    // Some models need a first and a last frame. The first one may be connected alone.
    const isHalfOfPair = target.videoMode === 'frame-to-frame';
    // In frame-to-frame mode a single picture passes even if the model states that it can't make a
    // clip from one. The second picture then needs supportsMultiImage.
    return refusePictures(name, counts.images, {
      one: isHalfOfPair || model?.supportsImageToVideo,
      several: model?.supportsMultiImage,
    });
  }
  // Only a stated false refuses here. A model that says nothing about reference images passes.
  return isReferenceNodeType(source.type) && model?.supportsReferenceImages === false
    ? `${name} does not support reference images`
    : undefined;
}

/** Counts only the inputs that are sent. More may be connected. */
function countInputs(inputs: readonly WorkflowNode[], model?: VideoCapability): InputCounts {
  // Texts are removed before the cut, so they don't use up places. The order of the inputs decides
  // which are counted, and a newly connected source stands last. The model's total can raise the
  // cut, but not lower it.
  const sent = inputs
    .filter(({ type }) => type !== 'Text')
    .slice(0, Math.max(MAX_CONNECTED_INPUTS, model?.maxTotalReferences ?? 0));
  const videos = sent.filter(isVideoNode).length;
  const audios = sent.filter(({ type }) => isAudioNodeType(type)).length;
  // Whatever is neither a clip nor audio counts as an image, including reference nodes of other
  // types.
  return { images: sent.length - videos - audios, videos, audios };
}

function usesReferences(
  target: WorkflowNode,
  { images, videos, audios }: InputCounts,
  model: VideoCapability | undefined,
) {
  const modelId = model?.id ?? (target.videoModel || target.model);
  const mixes = modelId.includes('minimax-h3') && videos > 0 && images > 0;
  // Two pictures can still be a first and a last frame, but a third one turns them all into
  // references. One clip alone doesn't, and one clip with one picture does so only for the model
  // ids tested above.
  return target.videoMode === 'reference' || images >= 3 || audios > 0 || videos > 1 || mixes;
}

function refuseReferences(
  target: WorkflowNode,
  { images, videos, audios }: InputCounts,
  model: VideoCapability | undefined,
) {
  if (audios > 0 && images + videos === 0) {
    return 'Audio references require at least one image or video reference';
  }
  // In reference mode, pictures don't count as frames, whatever they were before. More than two never do.
  const hasFrames = target.videoMode !== 'reference' && images + videos + audios <= 3;
  if (hasFrames && target.frameInputs?.length) {
    return 'First/last frame inputs cannot be combined with reference media';
  }
  const limits = [
    ['images', images, model?.supportsReferenceImages, model?.maxReferenceImages],
    ['videos', videos, model?.supportsReferenceVideos, model?.maxReferenceVideos],
    ['audios', audios, model?.supportsReferenceAudios, model?.maxReferenceAudios],
  ] as const;
  const most = `Video model "${model?.id ?? target.model}" supports at most`;
  // A kind without a stated limit gets 0, so even one input of it is refused. With a limit of 2,
  // three images give "at most 2 reference images". Kinds that aren't connected are passed over,
  // whatever the model supports.
  for (const [kind, count, isSupported, limit = 0] of limits) {
    if (count > 0 && (!isSupported || count > limit)) return `${most} ${limit} reference ${kind}`;
  }
  // Every kind can be within its own limit while the sum isn't: 3 images and 2 videos are 5, too
  // many for a total of 4.
  const total = model?.maxTotalReferences;
  return total !== undefined && images + videos + audios > total
    ? `${most} ${total} total references`
    : undefined;
}
