import type { ModelSettings, SettingOf } from './generation-settings.ts';
import type { LinkPreview } from './link-preview.ts';

/**
 * The types of nodes. Nodes are plain objects that are never changed in place: each change makes a
 * new copy.
 */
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
  /** The ids of the connected input nodes, in order. Connections are stored nowhere else. */
  parentIds: string[];
}

export type NodePatch = Partial<Omit<WorkflowNode, 'id' | 'type'>>;

interface NodePlace {
  /** The top left corner, in canvas units. */
  x: number;
  y: number;
  title?: string;
  /** The short code by which people and the assistant refer to the node, such as 3 or 3A. */
  calloutCode?: string;
  groupId?: string;
  /** The width set with the resize handle, used in place of the computed one. */
  customWidth?: number;
  /** The width at which a tall result covers no card below it, as long as one is there. */
  fittedWidth?: number;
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

/** What a node, or one of its results, is made with beside its words. */
interface GenerationChoices extends ModelSettings {
  imageModel?: string;
  videoModel?: string;
  videoMode?: VideoMode;
  frameInputs?: FrameInput[];
  choice?: NodeChoice;
}

/**
 * What was chosen for a node, as far as its other fields don't tell it. Those hold what the node is
 * generated with: a model may be unusable for the moment, or take no such setting for these inputs.
 */
export interface NodeChoice {
  /** The chosen model, while another one takes its place. */
  modelId?: string;
  /** The chosen values of settings that have others for the moment. Null if the node had none. */
  settings?: { [Name in SettingOf]?: ModelSettings[Name] | null };
  /** The settings that nobody has chosen: the node has started with them. */
  unchosen?: SettingOf[];
  /** Those of them that came with the present model, since the one before had no such setting. */
  added?: SettingOf[];
  /**
   * An action or an assistant has set the node up. New nodes don't start with its model and settings until
   * the person has chosen a model for it.
   */
  byOthers?: boolean;
  /** The fast variant that was chosen of an earlier model. The present one has none. */
  variant?: string;
}

interface NodeSettings extends GenerationChoices {
  model: string;
  styleId?: string;
  activeStyleId?: string;
}

export type VideoMode =
  'standard' | 'frame-to-frame' | 'reference' | 'motion-control' | 'video-edit' | 'draft-enhance';

export interface FrameInput {
  nodeId: string;
  order: 'start' | 'end';
}

export interface NodeResults {
  /** The address of the main result: in the library, on the web, or a data URL. */
  resultUrl?: string;
  /** The addresses of all results of a run or a stack. Set only when there are several. */
  resultUrls?: string[];
  carouselIndex?: number;
  imageVariations?: ImageVariation[];
  /** The measured aspect ratio, written as "1920/1080". */
  resultAspectRatio?: string;
  resultAspectRatios?: string[];
  /** The settings with which each result was made. */
  carouselSettings?: CarouselSettings[];
  imageArrayConnections?: StackedItem[];
  /** A picture of how the clip begins, which its card shows. */
  firstFrame?: string;
  lastFrame?: string;
  lastVideoGenerationSettings?: CarouselSettings;
  inputUrl?: string;
  isUploadedAsset?: boolean;
  uploadedAssetMimeType?: string;
  isEditedAsset?: boolean;
  audioViewMode?: string;
  detectedFaces?: unknown[];
  faceDetectionStatus?: string;
  /** The provider's details of the last run, such as its task id. */
  providerGeneration?: ProviderGeneration;
  /** The provider's details of each result, needed to continue from it. */
  resultGenerations?: ResultGeneration[];
}

export interface ImageVariation {
  status: 'generating' | 'success' | 'failed';
  url?: string;
  /** True when the person stopped this variation. A result that arrives later is ignored. */
  cancelled?: boolean;
}

export interface CarouselSettings extends GenerationChoices {
  prompt?: string;
}

/**
 * One picture of a stack, with the connections of the node it came from, so that the stack can be
 * split again.
 */
export interface StackedItem {
  nodeId: string;
  calloutCode?: string;
  parentIds: string[];
  children: StackedChild[];
  /** The original node, with the fields that can't be worked out from the stack. */
  original?: WorkflowNode;
}

/** A node that uses the picture as an input, and the position of that input. */
export interface StackedChild {
  nodeId: string;
  parentIndex: number;
  order?: FrameInput['order'];
}

interface ResultGeneration {
  resultUrl: string;
  providerGeneration: ProviderGeneration;
}

/**
 * The provider's details of a result. They are passed on in the answer, the sidecar, the job and
 * the node.
 */
export type ProviderGeneration = {
  providerId: string;
  modelId: string;
  generatedAt?: string;
  apiModelId?: string;
  providerTaskId?: string;
  providerTaskKind?: string;
  interactionId?: string;
  draftId?: string;
  /** Whether the provider can continue from a state that it has stored itself. */
  statefulEditable?: boolean;
};

interface NodeInputs {
  selectedVideoFrameUrl?: string;
  selectedVideoFrameTime?: number;
  selectedVideoFrameSourceNodeId?: string;
  trimStart?: number;
  trimEnd?: number;
  linkedVideoNodeId?: string;
  /** The inputs that the last run used. */
  generationInputs?: GenerationInput[];
  /** How many connected texts the last run used. */
  generationTextCount?: number;
  /** The hashes of their words, to notice new ones. */
  generationTextHashes?: number[];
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
  /** The index of the picture that was used, among those of the parent node. */
  sourceOutputIndex?: number;
  sourceUrl?: string;
  sourceTimeSeconds?: number;
}

interface NodeProgress {
  status: NodeStatus;
  errorMessage?: string;
  generationErrorDetails?: { providerId?: string; [field: string]: unknown };
  /** The id of the order that the node waits for, by which it recognises its own result. */
  generationJobId?: string;
  /** The start of the generation, in milliseconds since the epoch. */
  generationStartTime?: number;
  /** When the last run of the node ended. Results of runs that started before are ignored. */
  generationSettledAt?: number;
  /** False once the request has been sent and can't be cancelled any more. */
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
/**
 * Whether the node can produce a result: by generating it, or by cutting it out of a clip or sound.
 */
export const canGenerateNode = (node: WorkflowNode) =>
  node.type === 'Image' || node.type === 'Audio Trim' || isVideoNode(node);
/**
 * Whether the node can be run. Style nodes are not run with the nodes that need them, since their
 * picture comes from the library.
 */
export const canRunNode = (node: WorkflowNode) => canGenerateNode(node) || node.type === 'Style';

export const isNodeAtWork = ({ status }: WorkflowNode) =>
  status === 'loading' || status === 'queued';

export const isUploadedMediaNode = (node: WorkflowNode) =>
  Boolean(node.resultUrl) &&
  (Boolean(node.isUploadedAsset) || node.model === 'Upload' || Boolean(node.uploadedAssetMimeType));

/**
 * Whether the node holds only what people brought themselves. It is generated only when somebody asks for
 * exactly this node: its prompt may be no more than the name of a file.
 */
export const isImportedNode = (node: WorkflowNode) =>
  isUploadedMediaNode(node) && node.isUploadedAsset !== false;
