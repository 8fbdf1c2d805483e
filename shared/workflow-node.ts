import type { LinkPreview } from './link-preview.ts';

/** What a canvas is made of. Nodes are plain values: every change replaces one by a patched copy. */
export const NodeType = {
  TEXT: 'Text',
  IMAGE: 'Image',
  VIDEO: 'Video',
  AUDIO: 'Audio',
  AUDIO_TRIM: 'Audio Trim',
  VIDEO_TRIM: 'Video Trim',
  STYLE: 'Style',
  LINK: 'Link',
  CHARACTER: 'Character',
  PRODUCT: 'Product',
  BACKGROUND: 'Background',
} as const;
export type NodeType = (typeof NodeType)[keyof typeof NodeType];

export const NodeStatus = {
  IDLE: 'idle',
  LOADING: 'loading',
  SUCCESS: 'success',
  ERROR: 'error',
  QUEUED: 'queued',
} as const;
export type NodeStatus = (typeof NodeStatus)[keyof typeof NodeStatus];

export interface Viewport {
  x: number;
  y: number;
  zoom: number;
}

export interface WorkflowGroup {
  id: string;
  nodeIds: string[];
  label: string;
  alignment: GroupAlignment;
  blueprintId?: string;
}
export type GroupAlignment = 'grid' | 'row' | 'column';

export interface WorkflowNode
  extends NodePlace,
    NodeContent,
    NodeSettings,
    NodeResults,
    NodeInputs,
    NodeProgress {
  id: string;
  type: NodeType;
  /** The ordered inputs, and the only record of a connection. */
  parentIds: string[];
}

export type NodePatch = Partial<Omit<WorkflowNode, 'id' | 'type'>>;

interface NodePlace {
  /** Top-left corner in canvas units. */
  x: number;
  y: number;
  title?: string;
  /** The short code by which people and the assistant name the node, such as 3 or 3A. */
  calloutCode?: string;
  groupId?: string;
  /** Set by the resize handle; goes before the computed width. */
  customWidth?: number;
}

interface NodeContent {
  prompt: string;
  promptChips?: { prompt: string; [field: string]: unknown }[];
  textMode?: string;
  isPromptExpanded?: boolean;
  promptImproved?: boolean;
  lastImprovedPrompt?: string;
  recommendedModelIds?: string[];
  linkUrl?: string;
  linkPreviewStatus?: string;
  linkPreview?: Partial<LinkPreview> & { url: string };
}

interface NodeSettings extends ImageSettings, VideoSettings {
  model: string;
  klingReferenceMode?: 'subject' | 'face';
  klingFaceIntensity?: number;
  klingSubjectIntensity?: number;
  styleId?: string;
  activeStyleId?: string;
}

interface ImageSettings {
  imageModel?: string;
  aspectRatio?: string;
  resolution?: string;
  imageQuality?: string;
  transparentBackground?: boolean;
  variationCount?: number;
  webSearch?: boolean;
  thinkingLevel?: 'low' | 'high';
}

interface VideoSettings {
  videoModel?: string;
  videoDuration?: number;
  generateAudio?: boolean;
  videoMode?: VideoMode;
  frameInputs?: FrameInput[];
  grokImagineMode?: 'fun' | 'normal' | 'spicy';
  autoCrop?: boolean;
}

export type VideoMode =
  'standard' | 'frame-to-frame' | 'reference' | 'motion-control' | 'video-edit' | 'draft-enhance';

export interface FrameInput {
  nodeId: string;
  order: 'start' | 'end';
}

interface NodeResults {
  /** The main result: a library address, a data URL or a remote one. */
  resultUrl?: string;
  /** All results of a run or a stack, only when there are several. */
  resultUrls?: string[];
  carouselIndex?: number;
  imageVariations?: ImageVariation[];
  /** The measured ratio, as "1920/1080". */
  resultAspectRatio?: string;
  resultAspectRatios?: string[];
  /** What each of the results was made with. */
  carouselSettings?: CarouselSettings[];
  imageArrayConnections?: StackedItem[];
  lastFrame?: string;
  lastVideoGenerationSettings?: CarouselSettings;
  inputUrl?: string;
  isUploadedAsset?: boolean;
  uploadedAssetMimeType?: string;
  isEditedAsset?: boolean;
  audioViewMode?: string;
  detectedFaces?: unknown[];
  faceDetectionStatus?: string;
  /** What the service said of the last run. */
  providerGeneration?: ProviderGeneration;
  /** What the services said of each result, for them to go on from. */
  resultGenerations?: ResultGeneration[];
}

export interface ImageVariation {
  status: 'generating' | 'success' | 'failed';
  url?: string;
  /** Stopped by the person: nothing that comes later fills it. */
  cancelled?: boolean;
}

export type CarouselSettings = ImageSettings &
  VideoSettings & {
    prompt?: string;
    klingReferenceMode?: 'subject' | 'face';
    klingFaceIntensity?: number;
    klingSubjectIntensity?: number;
  };

/** One picture of a stack with the connections it had, so that the stack can be split again. */
export interface StackedItem {
  nodeId: string;
  calloutCode?: string;
  parentIds: string[];
  children: StackedChild[];
  /** The node that it was, as far as the stack itself can't tell. */
  original?: WorkflowNode;
}

/** A node that takes the picture as an input, and as which of its inputs. */
export interface StackedChild {
  nodeId: string;
  parentIndex: number;
  order?: FrameInput['order'];
}

export interface ResultGeneration {
  resultUrl: string;
  providerGeneration: ProviderGeneration;
}

/** How a result came about; it travels with the answer, the sidecar, the job and the node. */
export type ProviderGeneration = {
  providerId: string;
  modelId: string;
  generatedAt?: string;
  apiModelId?: string;
  providerTaskId?: string;
  providerTaskKind?: string;
  interactionId?: string;
  draftId?: string;
  /** The provider can go on from its own stored state. */
  statefulEditable?: boolean;
};

interface NodeInputs {
  selectedVideoFrameUrl?: string;
  selectedVideoFrameTime?: number;
  selectedVideoFrameSourceNodeId?: string;
  trimStart?: number;
  trimEnd?: number;
  linkedVideoNodeId?: string;
  /** What the last run really used. */
  generationInputs?: GenerationInput[];
  referenceId?: string;
  referenceAssetId?: string;
  referenceKind?: ReferenceKind;
  referenceSpec?: unknown;
  referenceVersion?: unknown;
  referenceSourceNodeId?: string;
  referenceSourcePrompt?: string;
}

export type ReferenceKind = 'style' | 'character' | 'product' | 'background';

export interface GenerationInput {
  parentNodeId: string;
  parentNodeType: NodeType;
  role: string;
  sourceKind: string;
  /** Which of the parent's pictures it was. */
  sourceOutputIndex?: number;
  sourceUrl?: string;
  sourceTimeSeconds?: number;
}

interface NodeProgress {
  status: NodeStatus;
  errorMessage?: string;
  generationErrorDetails?: { providerId?: string; [field: string]: unknown };
  /** The order that the node waits for, so that it knows its own result among all others. */
  generationJobId?: string;
  /** Milliseconds since the epoch. */
  generationStartTime?: number;
  /** When the last run ended for this node. What a run from before then brings is no news. */
  generationSettledAt?: number;
  /** False once the request is on its way. */
  generationCancelable?: boolean;
  generationRecoveryLabel?: string;
}

const referenceTypes: readonly NodeType[] = ['Style', 'Character', 'Product', 'Background'];
const videoTypes: readonly NodeType[] = ['Video', 'Video Trim'];
const audioTypes: readonly NodeType[] = ['Audio', 'Audio Trim'];

export const isReferenceNodeType = (type: NodeType) => referenceTypes.includes(type);
export const isVideoNodeType = (type: NodeType) => videoTypes.includes(type);
export const isAudioNodeType = (type: NodeType) => audioTypes.includes(type);

export const isVideoNode = (node: WorkflowNode) => isVideoNodeType(node.type);
export const isImageLikeNode = (node: WorkflowNode) =>
  node.type === 'Image' || isReferenceNodeType(node.type);
/** What is made on demand: by a service, or by cutting it out of something else. */
export const canGenerateNode = (node: WorkflowNode) =>
  node.type === 'Image' || node.type === 'Audio Trim' || isVideoNode(node);
/** A style has its picture from the library: it is made anew only when it is asked for itself. */
export const canRunNode = (node: WorkflowNode) => canGenerateNode(node) || node.type === 'Style';

export const isNodeAtWork = ({ status }: WorkflowNode) =>
  status === 'loading' || status === 'queued';

export const isUploadedMediaNode = (node: WorkflowNode) =>
  Boolean(node.resultUrl) &&
  (Boolean(node.isUploadedAsset) || node.model === 'Upload' || Boolean(node.uploadedAssetMimeType));
