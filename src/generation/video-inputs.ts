/*
 * Works out which pictures, clips and sounds the nodes connected to a video node put into its
 * generation request. The mode is resolved first, because it decides which helpers run: references
 * are returned on their own, while other modes join a start part with a clip part. Each helper
 * returns a partial request together with its own list of sources and roles. The code here only
 * reads nodes and extracts no frames; a picture that must still be taken from a clip is named in
 * the result for the caller. Inputs that don't fit the model or mode end in a Failure.
 */
import { Failure } from '../../shared/failure.ts';
import { parseAspectRatioLabel } from '../../shared/models/aspect-ratio.ts';
import { getNodeModelId } from '../../shared/models/model-settings.ts';
import { findClosestAspectRatioOption } from '../../shared/models/nearest-option.ts';
import {
  isMotionControlModel,
  orderFrames,
  type ResolvedVideoMode,
  resolveVideoMode,
} from '../../shared/models/video-mode.ts';
import {
  findVideoModel,
  getVideoReferenceAudioLimit,
  getVideoReferenceImageLimit,
  getVideoReferenceTotalLimit,
  getVideoReferenceVideoLimit,
} from '../../shared/providers.ts';
import {
  type GenerationInput,
  isAudioNodeType,
  isVideoNode,
  type ProviderGeneration,
  type VideoMode,
  type WorkflowNode,
} from '../../shared/workflow-node.ts';
import { getConnectedInputs } from '../document/inputs/connected-inputs.ts';
import {
  describeSource,
  getParentInputSource,
  getVideoResultSource,
  type InputSource,
} from '../document/inputs/input-sources.ts';
import type { NodeIndex } from '../document/node-index.ts';
import { shownGeneration } from '../document/results/result-generations.ts';
import { getResultAspectRatio, shownPicture } from '../document/results/shown-picture.ts';

/** The part of a video request that comes from the node's inputs. */
export interface VideoInputs {
  /**
   * "extend" is sent only when the model extends clips itself. Otherwise an extension goes out as
   * "standard" with a start image.
   */
  videoMode: VideoMode | 'extend';
  imageBase64?: string;
  lastFrameBase64?: string;
  referenceImages?: string[];
  referenceVideos?: string[];
  referenceAudios?: string[];
  motionReferenceUrl?: string;
  motionReferenceProviderGeneration?: ProviderGeneration;
  /** The supported aspect ratio that is nearest to the extended clip. It replaces the node's setting. */
  sourceRatio?: string;
  /** Whether the model itself extends clips. It then keeps their aspect ratio. */
  extendsNatively: boolean;
  /** The clip whose last frame must be extracted first, as the start image. */
  lastFrameNeededOf?: WorkflowNode;
  /**
   * The sources with the role that each one plays. Outside reference mode, those of the start part
   * come before that of the clip.
   */
  generationInputs: GenerationInput[];
}

export function getVideoInputs(node: WorkflowNode, nodes: NodeIndex): VideoInputs {
  const modelId = getNodeModelId(node);
  const usable = getConnectedInputs(node, nodes).map(({ source }) => source);
  const mode = resolveVideoMode({ connectedNodes: usable, videoMode: node.videoMode });
  const extendsNatively =
    mode === 'extend' && findVideoModel(modelId)?.supportsVideoExtend === true;

  const controlsMotion = isMotionControlModel(modelId);
  // This is false for models without motion control, which skips the check below and lets the mode
  // choose the start part. With motion control it is an object even if no picture was found, so
  // the check has to look at imageBase64.
  const character = controlsMotion && getCharacter(usable);
  if (character && (mode !== 'reference' || !character.imageBase64)) {
    throw new Failure(
      'Kling 3 motion control requires both a connected source video and a character image.',
    );
  }
  // Motion control works in the resolved mode "reference" but is sent as "motion-control", so it
  // passes the branch below and gets its character and clip instead of reference lists.
  const sent = sentMode(mode, controlsMotion, extendsNatively);
  if (sent === 'reference') {
    return { videoMode: sent, extendsNatively, ...getReferences(usable, modelId) };
  }

  // Editing and enhancing need no start image: their clip is added by getMotionReference.
  const start = character
    ? character
    : mode === 'extend'
      ? getExtension(usable, extendsNatively, modelId)
      : mode === 'video-edit' || mode === 'draft-enhance'
        ? { generationInputs: [] }
        : getFrames(node, usable, mode);

  const motion = getMotionReference(usable, mode, controlsMotion, extendsNatively);
  // Both parts carry a generationInputs list, so the joined list has to come after the spreads.
  // Otherwise the list of the clip part would replace that of the start part.
  return {
    videoMode: sent,
    extendsNatively,
    ...start,
    ...motion,
    generationInputs: [...start.generationInputs, ...motion.generationInputs],
  };
}

/**
 * What one helper adds to the request. The list of sources is required, even if empty, so that
 * lists can be joined without checks.
 */
type Contribution = Partial<VideoInputs> & Pick<VideoInputs, 'generationInputs'>;

function sentMode(mode: ResolvedVideoMode, controlsMotion: boolean, extendsNatively: boolean) {
  // This comes first because motion control overrides the resolved mode, which is "reference" by
  // then.
  if (controlsMotion) return 'motion-control';
  if (mode === 'extend') return extendsNatively ? 'extend' : 'standard';
  return mode === 'image-to-video' || mode === 'text-to-video' ? 'standard' : mode;
}

/**
 * A missing source gives an empty list, which callers can spread without a check.
 */
const withRole = (role: string, source: InputSource | undefined): GenerationInput[] =>
  source ? [{ ...source, role }] : [];

function getReferences(usable: readonly WorkflowNode[], modelId: string): Contribution {
  const sounds = usable.filter(({ type }) => isAudioNodeType(type));
  // A video node without a result is neither a clip nor a picture here, so it doesn't count
  // towards the limits.
  const clips = usable.filter((node) => isVideoNode(node) && node.resultUrl);
  const pictures = usable.filter((node) => !isVideoNode(node) && !isAudioNodeType(node.type));
  if (sounds.length > 0 && clips.length + pictures.length === 0) {
    throw new Failure('Audio references require at least one connected image or video.');
  }
  // A total of 0 or undefined sets no shared limit, because it is replaced by Infinity below.
  const total = getVideoReferenceTotalLimit(modelId);
  const limits = [
    [pictures.length, getVideoReferenceImageLimit(modelId), 'reference images'],
    [clips.length, getVideoReferenceVideoLimit(modelId), 'reference videos'],
    [sounds.length, getVideoReferenceAudioLimit(modelId), 'reference audios'],
    [clips.length + pictures.length + sounds.length, total || Infinity, 'total references'],
  ] as const;
  // The limits of the single kinds are checked before the total, so the message names the kind if
  // it is exceeded. With 5 pictures and a limit of 4, it says "at most 4 reference images".
  for (const [count, limit, what] of limits) {
    if (count > limit) {
      throw new Failure(`${modelId || 'Selected model'} supports at most ${limit} ${what}.`);
    }
  }

  // The limits above count nodes. Here, a node for which no source is found drops out of the
  // lists.
  const images = pictures.flatMap((node) => getParentInputSource(node) ?? []);
  const videos = clips.flatMap((node) => getVideoResultSource(node) ?? []);
  const audios = sounds.map((node) =>
    describeSource(node, { sourceKind: 'result-url', sourceUrl: node.resultUrl }),
  );
  return {
    referenceImages: urlsOf(images),
    referenceVideos: urlsOf(videos),
    referenceAudios: urlsOf(audios),
    generationInputs: [
      ...images.flatMap((source) => withRole('reference-image', source)),
      ...videos.flatMap((source) => withRole('reference-video', source)),
      ...audios.flatMap((source) => withRole('reference-audio', source)),
    ],
  };
}

const urlsOf = (sources: readonly InputSource[]) =>
  sources.flatMap(({ sourceUrl }) => sourceUrl ?? []);

/** The character image for motion control, which then moves like the connected clip. */
function getCharacter(usable: readonly WorkflowNode[]): Contribution {
  // The first connected node that isn't a video and shows a picture is used; further pictures are
  // ignored.
  const character = usable.find((node) => !isVideoNode(node) && shownPicture(node));
  const source = getParentInputSource(character);
  return { imageBase64: source?.sourceUrl, generationInputs: withRole('image', source) };
}

function getExtension(
  usable: readonly WorkflowNode[],
  extendsNatively: boolean,
  modelId: string,
): Contribution {
  const clip = usable.find(isVideoNode);
  if (!clip) {
    throw new Failure('Cannot extend video: the connected source has no generated video.');
  }
  const sourceRatio = nearestRatio(clip, modelId);
  // A model that extends clips itself gets the clip from getMotionReference, so no start image is
  // added here.
  if (extendsNatively) return { sourceRatio, generationInputs: [] };
  const source = getParentInputSource(clip);
  // There is no picture of the clip yet. The caller has to extract its last frame before the
  // request has a start image.
  if (!source) return { sourceRatio, lastFrameNeededOf: clip, generationInputs: [] };
  return {
    sourceRatio,
    imageBase64: source.sourceUrl,
    generationInputs: withRole('image', source),
  };
}

function nearestRatio(clip: WorkflowNode, modelId: string) {
  // The ratio of the actual result comes before the ratio that is set on the node.
  const ratio = getResultAspectRatio(clip) ?? parseAspectRatioLabel(clip.aspectRatio);
  const { aspectRatios = [] } = findVideoModel(modelId) ?? {};
  // Without a choice, the model makes the clip in the shape of its first frame.
  if (!ratio || aspectRatios.length === 0) return undefined;
  // A square clip counts as landscape: a ratio of 1 gives "16:9", and 0.75 gives "9:16".
  const orientation = ratio >= 1 ? '16:9' : '9:16';
  return findClosestAspectRatioOption(ratio, aspectRatios, orientation);
}

function getFrames(
  node: WorkflowNode,
  usable: readonly WorkflowNode[],
  mode: ResolvedVideoMode,
): Contribution {
  // Only parents that have a picture address for this node count, so an empty parent can't take
  // the place of a start or end frame.
  const pictures = usable.filter((parent) => getParentInputSource(parent, node)?.sourceUrl);
  // With a single picture, frame-to-frame falls back to a plain start image in the role "image".
  if (mode !== 'frame-to-frame' || pictures.length < 2) {
    const source = pictures[0] && getParentInputSource(pictures[0], node);
    return { imageBase64: source?.sourceUrl, generationInputs: withRole('image', source) };
  }
  // Only the first two of the ordered pictures are used, as start and end.
  const [start, end] = orderFrames(node, pictures).map((one) => getParentInputSource(one, node));
  return {
    imageBase64: start?.sourceUrl,
    lastFrameBase64: end?.sourceUrl,
    generationInputs: [...withRole('start-frame', start), ...withRole('end-frame', end)],
  };
}

/** The clip that is edited, extended or copied in its motion. */
function getMotionReference(
  usable: readonly WorkflowNode[],
  mode: ResolvedVideoMode,
  controlsMotion: boolean,
  extendsNatively: boolean,
): Contribution {
  const clip = usable.find((node) => isVideoNode(node) && node.resultUrl);
  const worksOnClip =
    controlsMotion || extendsNatively || mode === 'video-edit' || mode === 'draft-enhance';
  // An extension by a model that can't extend clips stops here: it sends only a picture of the
  // clip, which getExtension has dealt with.
  if (!clip || !worksOnClip) return { generationInputs: [] };
  return {
    motionReferenceUrl: clip.resultUrl,
    motionReferenceProviderGeneration: shownGeneration(clip),
    generationInputs: withRole(
      controlsMotion ? 'motion-reference' : 'video-source',
      getVideoResultSource(clip),
    ),
  };
}
