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
  /** The connected node. */
  id: string;
  /** The one whose media it hands on; itself unless it is still empty. */
  sourceId?: string;
  type: NodeType;
  /** It holds nothing yet. */
  isAwaited?: true;
}

/** How a clip will be made from what feeds it. */
export interface VideoSetup {
  mode: ResolvedVideoMode;
  inputs: readonly VideoInput[];
}

/** Sorts the inputs of a node by what they bring. */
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

/** How a video node really runs with what is connected to it. */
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

/** The pictures with which a clip starts and ends: as somebody chose, else in their order. */
export function orderFrames<Picture extends { id: string }>(
  { frameInputs = [] }: { frameInputs?: readonly FrameInput[] },
  pictures: readonly Picture[],
) {
  const chosen = (order: FrameInput['order']) => {
    const nodeId = frameInputs.length >= 2 && frameInputs.find((f) => f.order === order)?.nodeId;
    return pictures.find(({ id }) => id === nodeId);
  };
  const start = chosen('start') ?? pictures.find((one) => one !== chosen('end'));
  return [start, chosen('end') ?? pictures.find((one) => one !== start)] as const;
}

/** These make a character move as a clip does; the first that can be used is taken. */
export const MOTION_CONTROL_MODELS = [
  'kie-kling-3.0-motion-control',
  'fal-kling-3-motion-control',
  'pika-kling-3-motion-control',
] as const;

export const isMotionControlModel = (modelId = '') =>
  MOTION_CONTROL_MODELS.some((id) => id === modelId.trim().toLowerCase());
