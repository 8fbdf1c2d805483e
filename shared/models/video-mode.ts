import {
  type FrameInput,
  isAudioNodeType,
  isVideoNodeType,
  type NodeType,
  type VideoMode,
} from '../workflow-node.ts';

export type ResolvedVideoMode =
  | 'draft-enhance'
  | 'text-to-video'
  | 'reference'
  | 'video-edit'
  | 'extend'
  | 'frame-to-frame'
  | 'image-to-video';

export interface VideoInput {
  /** The id of the connected node. */
  id: string;
  /** The id of the node whose media it passes on, which can be the node itself. */
  sourceId?: string;
  type: NodeType;
  /** The node has no media yet. */
  isAwaited?: true;
}

/** The mode of a video generation, with its inputs. */
export interface VideoSetup {
  mode: ResolvedVideoMode;
  inputs: readonly VideoInput[];
}

/** Sorts the inputs of a node into videos, sounds and pictures. */
export function classifyInputNodes<Node extends { type: NodeType }>(nodes: readonly Node[]) {
  const videoInputNodes = nodes.filter(({ type }) => isVideoNodeType(type));
  const audioInputNodes = nodes.filter(({ type }) => isAudioNodeType(type));
  const imageInputNodes = nodes.filter(
    ({ type }) => !isVideoNodeType(type) && !isAudioNodeType(type),
  );
  const kinds = [videoInputNodes, audioInputNodes, imageInputNodes];
  return {
    videoInputNodes,
    audioInputNodes,
    imageInputNodes,
    videoInputCount: videoInputNodes.length,
    audioInputCount: audioInputNodes.length,
    imageInputCount: imageInputNodes.length,
    hasVideoParent: videoInputNodes.length > 0,
    hasMixedInputs: kinds.filter(({ length }) => length > 0).length > 1,
  };
}

/** The mode in which a video node runs with its inputs, which can differ from the chosen one. */
export function resolveVideoMode({
  connectedNodes,
  inputUrl,
  videoMode,
}: {
  connectedNodes: readonly { type: NodeType }[];
  inputUrl?: string;
  videoMode?: VideoMode;
}): ResolvedVideoMode {
  const inputs = classifyInputNodes(connectedNodes);
  const { videoInputCount: videos, audioInputCount: audios, imageInputCount: images } = inputs;
  if (videoMode === 'draft-enhance') return 'draft-enhance';
  if (!inputUrl && connectedNodes.length === 0) return 'text-to-video';
  if (audios > 0 || videos > 1 || (videos > 0 && images > 0)) return 'reference';
  if (videos > 0) {
    return videoMode === 'video-edit' || videoMode === 'reference' ? videoMode : 'extend';
  }
  if (videoMode === 'reference' || images >= 3) return 'reference';
  if (videoMode === 'frame-to-frame' || images === 2) return 'frame-to-frame';
  return 'image-to-video';
}

/** The start frame and the end frame of a clip: as chosen, otherwise in the order of the inputs. */
export function orderFrames<Picture extends { id: string }>(
  { frameInputs = [] }: { frameInputs?: readonly FrameInput[] },
  pictures: readonly Picture[],
) {
  // A clip can't end with a picture without beginning with one.
  if (pictures.length < 2) return [pictures[0], undefined] as const;
  const chosen = (order: FrameInput['order']) => {
    const nodeId = frameInputs.find((frame) => frame.order === order)?.nodeId;
    return pictures.find(({ id }) => id === nodeId);
  };
  const start = chosen('start') ?? pictures.find((one) => one !== chosen('end'));
  return [start, chosen('end') ?? pictures.find((one) => one !== start)] as const;
}

/** These make a character move as a clip does; the first that can be used is taken. */
export const MOTION_CONTROL_VIDEO_MODEL_IDS = [
  'kie-kling-3.0-motion-control',
  'fal-kling-3-motion-control',
  'pika-kling-3-motion-control',
] as const;

export const isMotionControlModel = (modelId = '') =>
  MOTION_CONTROL_VIDEO_MODEL_IDS.some((id) => id === modelId.trim().toLowerCase());
