/*
 * Describes what the assistant is told about the open canvas: its nodes and edges, the state of
 * its queue and the models on offer. A run request carries the whole as `canvasContext`. The model
 * lists have the shape that `bindTurnIntentToToolInput` reads when it fits a person's wishes to a
 * model, so a list or flag that is absent there has a meaning of its own.
 */
import type {
  NodeStatus,
  NodeType,
  ReferenceKind,
  WorkflowGroup,
  WorkflowNode,
} from '../workflow-node.ts';

/** The open canvas as it is described to the assistant, without its media. */
export interface AgentCanvasContext {
  workflowId: string;
  workflowTitle: string;
  selectedNodeIds: string[];
  viewport: AgentViewport;
  nodes: AgentCanvasNode[];
  edges: CanvasEdge[];
  groups: Pick<WorkflowGroup, 'id' | 'label' | 'nodeIds'>[];
  capabilities: CanvasCapabilities;
  availableReferenceAssets: AgentReferenceAsset[];
  queueContext?: QueueContext;
  nodeAffordances: Record<string, NodeAffordances>;
  recentlyCreatedNodeIds: string[];
  queueSummary: QueueSummary;
  enabledModelSummary: EnabledModelSummary;
  agentToolPolicy: AgentToolPolicy;
}

/**
 * Everything but the id and the type may be absent, so readers must cope with a node that has no
 * title or prompt.
 */
export type AgentCanvasNode = Partial<WorkflowNode> & Pick<WorkflowNode, 'id' | 'type'>;

interface AgentViewport {
  x: number;
  y: number;
  zoom: number;
  width: number;
  height: number;
  centerCanvasX: number;
  centerCanvasY: number;
}

export interface CanvasEdge {
  parentId: string;
  childId: string;
}

/** The models that the person can use now, with the settings that each offers. */
export interface CanvasCapabilities {
  imageModels: ImageCapability[];
  videoModels: VideoCapability[];
  enabledModelIds: string[];
  validatedProviderIds: string[];
  supportedNodeTypes: NodeType[];
}

interface ModelCapability {
  id: string;
  name: string;
  provider: string;
  /**
   * `findModel` accepts these names besides the id, ignoring case, but an exact id wins.
   */
  aliases?: readonly string[];
  aspectRatios?: string[];
  resolutions?: string[];
  /**
   * Adds 8 points in `pickDefaultModel`. A model without it beats an otherwise unmatched
   * recommended one only with its name and all three hints in the prompt: 4 + 2 + 2 + 1 = 9.
   */
  recommended?: boolean;
  supportsMultiImage?: boolean;
}

export interface ImageCapability extends ModelCapability {
  kind: 'image';
  supportsImageToImage?: boolean;
}

export interface VideoCapability extends ModelCapability {
  kind: 'video';
  /**
   * Absent and empty differ: without a list a wished length is passed on as it is, while an empty
   * list keeps it from being set. With [5, 10], a wish for 9 becomes 10.
   */
  durations?: number[];
  /**
   * Only an explicit false puts a model behind the others when a default is picked; absent counts
   * as able.
   */
  supportsTextToVideo?: boolean;
  supportsImageToVideo?: boolean;
  supportsReferenceImages?: boolean;
  maxReferenceImages?: number;
  supportsReferenceVideos?: boolean;
  maxReferenceVideos?: number;
  supportsReferenceAudios?: boolean;
  maxReferenceAudios?: number;
  maxTotalReferences?: number;
  supportsVideoExtend?: boolean;
  supportsVideoEdit?: boolean;
}

export interface AgentReferenceAsset {
  id: string;
  name: string;
  category?: string;
  referenceKind: ReferenceKind;
  referenceId?: string;
  styleId?: string;
}

export interface QueueContext {
  isExecuting: boolean;
  progress: { current: number; total: number };
  lastExecutionErrors: { nodeId: string; nodeTitle?: string; errorMessage: string }[];
}

export interface QueueSummary extends QueueContext {
  queuedNodeIds: string[];
  loadingNodeIds: string[];
  errorNodeIds: string[];
}

export interface NodeAffordances {
  canGenerate: boolean;
  canQueue: boolean;
  canReadImage: boolean;
  canUseAsImageInput: boolean;
  canUseAsVideoInput: boolean;
  canUseAsReference: boolean;
  hasResult: boolean;
  hasSelectedFrame: boolean;
  activeOutputKind: 'text' | 'image' | 'video' | 'none';
}

type ModelSummary = Pick<ModelCapability, 'id' | 'name' | 'provider' | 'aliases' | 'recommended'>;

export interface EnabledModelSummary {
  image: ModelSummary[];
  video: ModelSummary[];
  enabledModelIds: string[];
  validatedProviderIds: string[];
}

/**
 * These values must match those of `queueMode` in operation-schema.ts, since no type links the
 * two.
 */
type QueueMode = 'targets_only' | 'dependency_graph';

interface AgentToolPolicy {
  allowedTools: string[];
  frontendExecutedTools: string[];
  disallowedTools: string[];
  queueModes: QueueMode[];
  requiresApproval: string[];
}

/** A picture that the assistant asked to see. */
export interface ReadableImageEntry {
  nodeId: string;
  nodeTitle?: string;
  status: NodeStatus;
  hasImage: boolean;
  imageUrl?: string;
}
