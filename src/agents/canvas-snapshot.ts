/*
 * Turns the nodes, groups and settings of the canvas into one plain object for agents. Each node
 * passes through a list of permitted fields, then through a filter that drops inline media and a
 * rewording of its error. What a node can be used for is worked out beside it, from its type,
 * results and selected frame. Descriptions are remembered per node object, so this relies on a
 * changed node being a new object.
 */
import type {
  AgentCanvasContext,
  AgentCanvasNode,
  EnabledModelSummary,
  NodeAffordances,
  QueueContext,
  QueueSummary,
} from '../../shared/agent/canvas-context.ts';
import {
  DISALLOWED_AGENT_TOOL_NAMES,
  FRONTEND_EXECUTED_TOOLS,
} from '../../shared/agent/tool-names.ts';
import { joinSentences, sentenceOf } from '../../shared/failure-text.ts';
import { textOf, withoutUndefined } from '../../shared/fields.ts';
import { SETTING_NAMES, type SettingOf } from '../../shared/generation-settings.ts';
import {
  isReferenceNodeType,
  isVideoNode,
  type NodeStatus,
  type WorkflowGroup,
  type WorkflowNode,
} from '../../shared/workflow-node.ts';
import { resultUrlsOf } from '../document/results/image-results.ts';
import { canAgentGenerate } from '../document/transactions/apply-transaction.ts';

/**
 * These parts are handed over by reference, without a copy, so whoever receives the context must
 * not change them.
 */
type GivenAsIs =
  | 'workflowId'
  | 'workflowTitle'
  | 'viewport'
  | 'capabilities'
  | 'availableReferenceAssets'
  | 'queueContext';

interface CanvasSnapshotSource extends Pick<AgentCanvasContext, GivenAsIs> {
  nodes: readonly WorkflowNode[];
  groups: readonly WorkflowGroup[];
  selectedNodeIds: readonly string[];
  recentlyCreatedNodeIds: readonly string[];
}

/** The description of the canvas for agents: everything that they can change, but no media. */
export function buildAgentCanvasContext(source: CanvasSnapshotSource): AgentCanvasContext {
  // `queueContext` is left out altogether when there is none, but the queue summary is still
  // built, from the idle default.
  const { nodes, groups, capabilities, queueContext } = source;
  return {
    workflowId: source.workflowId,
    workflowTitle: source.workflowTitle,
    selectedNodeIds: [...source.selectedNodeIds],
    viewport: source.viewport,
    nodes: nodes.map(describeNode),
    edges: nodes.flatMap(({ id: childId, parentIds }) =>
      parentIds.map((parentId) => ({ parentId, childId })),
    ),
    groups: groups.map(({ id, label, nodeIds }) => ({ id, label, nodeIds })),
    capabilities,
    availableReferenceAssets: source.availableReferenceAssets,
    ...(queueContext && { queueContext }),
    nodeAffordances: Object.fromEntries(nodes.map((node) => [node.id, getNodeAffordances(node)])),
    recentlyCreatedNodeIds: [...source.recentlyCreatedNodeIds],
    queueSummary: buildQueueSummary(nodes, queueContext),
    enabledModelSummary: {
      image: capabilities.imageModels.map(summarizeModel),
      video: capabilities.videoModels.map(summarizeModel),
      enabledModelIds: [...capabilities.enabledModelIds],
      validatedProviderIds: [...capabilities.validatedProviderIds],
    },
    agentToolPolicy: {
      allowedTools: [...FRONTEND_EXECUTED_TOOLS],
      frontendExecutedTools: [...FRONTEND_EXECUTED_TOOLS],
      disallowedTools: [...DISALLOWED_AGENT_TOOL_NAMES],
      queueModes: ['targets_only', 'dependency_graph'],
      requiresApproval: ['deleteNodes'],
    },
  };
}

type ModelSummary = EnabledModelSummary['image'][number];

/**
 * Picks the fields again, since the capabilities passed in carry far more than a summary needs.
 */
const summarizeModel = ({ id, name, provider, aliases, recommended }: ModelSummary) =>
  withoutUndefined({ id, name, provider, aliases, recommended });

/** Settings that agents don't see. */
const HIDDEN_SETTINGS: readonly SettingOf[] = [
  'imageQuality',
  'transparentBackground',
  'klingReferenceMode',
  'klingFaceIntensity',
  'klingSubjectIntensity',
];

/**
 * A field that is missing here never reaches agents. That is how `resultUrl` and other media
 * addresses of the node stay out, so think of secrets and size before adding one.
 */
const SHOWN_FIELDS: readonly (keyof WorkflowNode)[] = [
  'id',
  'type',
  'title',
  'calloutCode',
  'x',
  'y',
  'prompt',
  'status',
  'parentIds',
  'groupId',
  'errorMessage',
  'textMode',
  'linkedVideoNodeId',
  'videoMode',
  'frameInputs',
  'model',
  'imageModel',
  'videoModel',
  ...SETTING_NAMES.filter((name) => !HIDDEN_SETTINGS.includes(name)),
  'uploadedAssetMimeType',
  'audioViewMode',
  'selectedVideoFrameTime',
  'selectedVideoFrameSourceNodeId',
  'trimStart',
  'trimEnd',
  'styleId',
  'referenceId',
  'referenceAssetId',
  'referenceKind',
  'referenceVersion',
  'referenceSpec',
  'referenceSourceNodeId',
  'referenceSourcePrompt',
  'activeStyleId',
  'generationInputs',
  'providerGeneration',
  'promptChips',
];

/**
 * Weak keys let a description go together with its node, so nodes replaced by edits don't pile up.
 */
const described = new WeakMap<WorkflowNode, AgentCanvasNode>();

/**
 * Describes a node in full, but without secrets and media addresses. On a large canvas, few nodes change
 * between two descriptions.
 */
function describeNode(node: WorkflowNode): AgentCanvasNode {
  // The same description object is given out again for the same node. Changing it would change
  // later contexts, and changing a node in place would leave its description outdated.
  const known = described.get(node) ?? describeAnew(node);
  described.set(node, known);
  return known;
}

function describeAnew(node: WorkflowNode): AgentCanvasNode {
  // These two overrides come after the spread so that they win over the raw values: the error is
  // reworded, and each generation input loses its source address.
  const told: Partial<WorkflowNode> = {
    ...node,
    errorMessage: tellFailure(node),
    generationInputs: node.generationInputs?.map(({ sourceUrl: _, ...input }) => input),
  };
  // The filter is applied to the told values, not to the node, so the overrides above can't be
  // bypassed.
  const shown = SHOWN_FIELDS.map((field) => [field, copyToTell(told[field])] as const);
  return withoutUndefined(Object.fromEntries(shown)) as AgentCanvasNode;
}

/** Most fields are plain values, which need no copy. */
const copyToTell = (value: unknown) =>
  typeof value === 'object' && value
    ? JSON.parse(JSON.stringify(value, withoutDataUrls))
    : withoutDataUrls('', value);

/**
 * Also serves as the replacer of `JSON.stringify`, hence the unused first parameter. In an object
 * an undefined result drops the field: a chip with prompt `Hat` and a `data:` thumbnail becomes
 * just the prompt. In an array it leaves null.
 */
const withoutDataUrls = (_field: string, value: unknown) =>
  typeof value === 'string' && /^data:[^,]{0,200},/i.test(value) ? undefined : value;

export function getNodeAffordances(node: WorkflowNode): NodeAffordances {
  const isImage = node.type === 'Image';
  const isVideo = isVideoNode(node);
  const hasResult = resultUrlsOf(node).length > 0;
  // The time is compared with undefined because 0 is a valid moment. An empty source id doesn't
  // count as a frame.
  const hasSelectedFrame =
    node.selectedVideoFrameTime !== undefined || Boolean(node.selectedVideoFrameSourceNodeId);
  // A chosen frame serves as a picture for generation even without a result, but `canReadImage`
  // below still asks for a result.
  const hasPicture = hasResult || hasSelectedFrame;
  const canGenerate = canAgentGenerate(node);
  return {
    canGenerate,
    canQueue: canGenerate && node.status !== 'loading',
    canReadImage: isImage && hasResult,
    canUseAsImageInput: isImage && hasPicture,
    canUseAsVideoInput: (isImage || isVideo) && hasPicture,
    canUseAsReference: isReferenceNodeType(node.type),
    hasResult,
    hasSelectedFrame,
    activeOutputKind: outputKindOf(node, { hasResult, hasPicture }),
  };
}

/**
 * The order matters: text needs no result, a video needs a finished one, and an image may also
 * show a selected frame. Other types give `none`, even with a result.
 */
function outputKindOf(node: WorkflowNode, has: { hasResult: boolean; hasPicture: boolean }) {
  if (node.type === 'Text') return 'text';
  if (isVideoNode(node) && has.hasResult) return 'video';
  return node.type === 'Image' && has.hasPicture ? 'image' : 'none';
}

const IDLE_QUEUE: QueueContext = {
  isExecuting: false,
  progress: { current: 0, total: 0 },
  lastExecutionErrors: [],
};

/**
 * The lists are read from the nodes' own statuses, so they hold even when the idle context stands
 * in.
 */
export function buildQueueSummary(
  nodes: readonly WorkflowNode[],
  context = IDLE_QUEUE,
): QueueSummary {
  const idsOf = (wanted: NodeStatus) =>
    nodes.filter(({ status }) => status === wanted).map(({ id }) => id);
  return {
    ...context,
    queuedNodeIds: idsOf('queued'),
    loadingNodeIds: idsOf('loading'),
    errorNodeIds: idsOf('error'),
  };
}

/**
 * Returning an empty array makes `flatMap` skip the node. A failed node without a message is
 * therefore left out.
 */
export const findExecutionErrors = (nodes: readonly WorkflowNode[]) =>
  nodes.flatMap((node) => {
    const { id: nodeId, title: nodeTitle, status } = node;
    const errorMessage = tellFailure(node);
    return status === 'error' && errorMessage ? { nodeId, nodeTitle, errorMessage } : [];
  });

/** What the card tells people: the reason of the failure, and what may help. */
function tellFailure({ errorMessage, generationErrorDetails: details }: WorkflowNode) {
  const action = textOf(details?.action);
  // An empty or missing message is returned as it is, so a node without an error gets no sentence.
  // A key within a message comes out of this as `[redacted]`, which the description relies on.
  return errorMessage && sentenceOf(joinSentences(errorMessage, action), 'Generation failed.');
}
