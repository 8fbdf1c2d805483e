import { clampIndex } from '../../../shared/clamp.ts';
import { withNewChoice } from '../../../shared/models/node-choice.ts';
import type {
  CarouselSettings,
  StackedChild,
  StackedItem,
  WorkflowNode,
} from '../../../shared/workflow-node.ts';
import { compareCalloutCodes } from '../inputs/callouts.ts';
import { createNodeId } from '../node-id.ts';
import { indexNodes } from '../node-index.ts';
import { imageSettingsOf } from '../results/image-results.ts';
import { shownPicture, shownResultIndex } from '../results/shown-picture.ts';
import { NO_VIDEO_FRAME } from '../results/video-moment.ts';

/** A picture of a node that has several. */
interface ImageStackItem {
  url: string;
  /** Its index in the list that it comes from. */
  sourceIndex: number;
  aspectRatio?: string;
  settings?: CarouselSettings;
}

export function getImageStackItems(node: WorkflowNode | undefined): ImageStackItem[] {
  if (node?.type !== 'Image') return [];
  const urls = node.resultUrls ?? [];
  const variations = (node.imageVariations ?? []).flatMap(({ status, url }, sourceIndex) =>
    status === 'success' && url ? { url, sourceIndex, result: urls.indexOf(url) } : [],
  );
  const results = urls.map((url, sourceIndex) => ({ url, sourceIndex, result: sourceIndex }));
  return (variations.length > 1 ? variations : results).map(({ result, ...item }) => ({
    ...item,
    aspectRatio: node.resultAspectRatios?.[result] ?? node.resultAspectRatio,
    settings: node.carouselSettings?.[result],
  }));
}

const ONE_PICTURE = {
  resultUrls: undefined,
  resultAspectRatios: undefined,
  carouselIndex: undefined,
  carouselSettings: undefined,
  imageArrayConnections: undefined,
  imageVariations: undefined,
  detectedFaces: undefined,
  faceDetectionStatus: undefined,
  // The frame of a video would cover all other pictures of the node.
  ...NO_VIDEO_FRAME,
} satisfies Partial<WorkflowNode>;

/** What is told of an order of several pictures concerns none of those that are there. */
const WHOLE = {
  status: 'success',
  errorMessage: undefined,
  generationErrorDetails: undefined,
} satisfies Partial<WorkflowNode>;

/** Combines the shown pictures of several nodes into one node. Undefined when one of them shows none. */
export function combineImagesIntoStack(
  selected: readonly WorkflowNode[],
  all: readonly WorkflowNode[] = selected,
): WorkflowNode | undefined {
  const isPicture = (node: WorkflowNode) => node.type === 'Image' && shownPicture(node);
  if (selected.length < 2 || !selected.every(isPicture)) return undefined;
  const members = [...selected].sort((a, b) =>
    compareCalloutCodes(a.calloutCode ?? '', b.calloutCode ?? ''),
  );
  const memberIds = new Set(members.map(({ id }) => id));
  const urls = members.map((node) => shownPicture(node)?.url as string);
  const ratios = members.map(
    (node) =>
      node.resultAspectRatios?.[shownResultIndex(node)] ??
      node.resultAspectRatio ??
      node.aspectRatio ??
      '1/1',
  );
  const connections = members.map((node) => recordConnections(node, all));
  return {
    ...(members[0] as WorkflowNode),
    ...ONE_PICTURE,
    ...WHOLE,
    groupId: undefined,
    parentIds: (connections[0]?.parentIds ?? []).filter((id) => !memberIds.has(id)),
    resultUrl: urls[0],
    resultUrls: urls,
    resultAspectRatio: ratios[0],
    resultAspectRatios: ratios,
    carouselIndex: 0,
    carouselSettings: members.map(imageSettingsOf),
    imageArrayConnections: connections,
    resultGenerations: members.flatMap(({ resultGenerations = [] }) => resultGenerations),
  };
}

/**
 * The connections of a node that becomes part of a stack. If it is a stack itself, those of its pictures
 * are updated first.
 */
function recordConnections(node: WorkflowNode, all: readonly WorkflowNode[]): StackedItem {
  // The shown picture is stored in the stack itself.
  const resultUrl = node.resultUrl === shownPicture(node)?.url ? undefined : node.resultUrl;
  const connections = syncImageStackConnections(all, node);
  return {
    nodeId: node.id,
    calloutCode: node.calloutCode,
    parentIds: [...node.parentIds],
    children: childrenOf(node.id, all),
    original: { ...node, resultUrl, ...(connections && { imageArrayConnections: connections }) },
  };
}

const childrenOf = (id: string, nodes: readonly WorkflowNode[]): StackedChild[] =>
  nodes.flatMap((node) => {
    const order = node.frameInputs?.find(({ nodeId }) => nodeId === id)?.order;
    return node.parentIds.flatMap((parentId, parentIndex) =>
      parentId === id ? { nodeId: node.id, parentIndex, ...(order && { order }) } : [],
    );
  });

/** Replaces the combined nodes by the stack. */
export function replaceWithStack(
  all: readonly WorkflowNode[],
  stack: WorkflowNode,
): readonly WorkflowNode[] {
  const connections = stack.imageArrayConnections ?? [];
  const memberIds = new Set(connections.map(({ nodeId }) => nodeId));
  return all.flatMap((node) => {
    if (node.id === stack.id) return stack;
    if (memberIds.has(node.id)) return [];
    return reconnect(node, memberIds, inputsFrom(connections.slice(0, 1), node.id, stack.id));
  });
}

interface Input extends StackedChild {
  parentId: string;
}

/** The inputs that the pictures provided to a node, in the order in which they have to be restored. */
const inputsFrom = (connections: readonly StackedItem[], nodeId: string, stackId?: string) =>
  connections
    .flatMap((item): Input[] =>
      item.children
        .filter((child) => child.nodeId === nodeId)
        .map((child) => ({ ...child, parentId: stackId ?? item.nodeId })),
    )
    .sort((a, b) => a.parentIndex - b.parentIndex);

/** Removes some inputs of a node and puts others back in their old places. */
function reconnect(
  node: WorkflowNode,
  removed: ReadonlySet<string>,
  inputs: readonly Input[],
): WorkflowNode {
  const hasRemoved =
    node.parentIds.some((id) => removed.has(id)) ||
    node.frameInputs?.some(({ nodeId }) => removed.has(nodeId));
  if (!hasRemoved && inputs.length === 0) return node;
  const frames = inputs.flatMap(({ parentId, order }) =>
    order ? { nodeId: parentId, order } : [],
  );
  const otherFrames = (node.frameInputs ?? []).filter(({ nodeId }) => !removed.has(nodeId));
  return {
    ...node,
    parentIds: inputs.reduce(
      (ids, { parentId, parentIndex }) => insertParent(ids, parentId, parentIndex),
      node.parentIds.filter((id) => !removed.has(id)),
    ),
    ...(node.frameInputs && { frameInputs: inFrameOrder([...otherFrames, ...frames]) }),
  };
}

const inFrameOrder = (frames: NonNullable<WorkflowNode['frameInputs']>) =>
  frames.sort((a, b) => Number(a.order === 'end') - Number(b.order === 'end'));

const insertParent = (ids: string[], id: string, index: number) =>
  ids.includes(id) ? ids : ids.toSpliced(index, 0, id);

/**
 * Updates the connections of the shown picture in the stack's records. A picture that was generated
 * later has the connections of the stack.
 */
export function syncImageStackConnections(
  all: readonly WorkflowNode[],
  stack: WorkflowNode,
): StackedItem[] | undefined {
  const recorded = stack.imageArrayConnections;
  if (!recorded?.length) return recorded;
  const added = getImageStackItems(stack)
    .slice(recorded.length)
    .map(
      (): StackedItem => ({
        nodeId: createNodeId(),
        parentIds: [...stack.parentIds],
        children: childrenOf(stack.id, all),
      }),
    );
  const connections = [...recorded, ...added];
  const shown = clampIndex(stack.carouselIndex, connections.length);
  const memberIds = new Set(connections.map(({ nodeId }) => nodeId));
  const before = connections[shown] as StackedItem;

  // Connections between the pictures can't be seen while they are one node, so the old ones are kept.
  const parentIds = before.parentIds.reduce(
    (ids, id, index) => (memberIds.has(id) ? insertParent(ids, id, index) : ids),
    [...stack.parentIds],
  );
  const children = [
    ...before.children.filter(({ nodeId }) => memberIds.has(nodeId)),
    // The place among the inputs as it was before the nodes were combined, not the current one.
    ...childrenOf(stack.id, all).map((child) => ({
      ...child,
      parentIndex:
        before.children.find(({ nodeId }) => nodeId === child.nodeId)?.parentIndex ??
        child.parentIndex,
    })),
  ];
  return connections.with(shown, { ...before, parentIds, children });
}

/** Before a stack shows a new picture, the current connections are recorded for the old one. */
export function keepStackConnections(
  all: readonly WorkflowNode[],
  before: WorkflowNode,
  after: WorkflowNode,
): WorkflowNode {
  const isKept = before.imageArrayConnections === after.imageArrayConnections;
  if (!isKept || before.carouselIndex === after.carouselIndex) return after;
  const imageArrayConnections = syncImageStackConnections(all, before);
  return imageArrayConnections ? { ...after, imageArrayConnections } : after;
}

/** Shows another picture of a node. If it was a node of its own before, its connections are restored. */
export function switchImageStackIndex(
  all: readonly WorkflowNode[],
  id: string,
  index: number,
  patch: Partial<WorkflowNode> = {},
): readonly WorkflowNode[] {
  const stack = indexNodes(all).get(id);
  const connections = stack && syncImageStackConnections(all, stack);
  if (!connections?.length) {
    return all.map((node) => (node.id === id ? { ...node, ...patch, carouselIndex: index } : node));
  }
  const memberIds = new Set([id, ...connections.map(({ nodeId }) => nodeId)]);
  const target = connections[clampIndex(index, connections.length)] as StackedItem;
  const living = indexNodes(all);
  return all.map((node) =>
    node.id === id
      ? {
          ...node,
          ...patch,
          carouselIndex: index,
          imageArrayConnections: connections,
          parentIds: target.parentIds.filter(
            (parentId) => living.has(parentId) && !memberIds.has(parentId),
          ),
        }
      : reconnect(node, memberIds, inputsFrom([target], node.id, id)),
  );
}

/** The position of the shown picture in the stack. */
export function shownStackPosition(stack: WorkflowNode) {
  const shown = shownPicture(stack)?.index;
  const position = getImageStackItems(stack).findIndex(({ sourceIndex }) => sourceIndex === shown);
  return Math.max(0, position);
}

/** Creates a node for each picture. `codes` holds their callout codes. */
export function splitImageStack(stack: WorkflowNode, codes: readonly string[]): WorkflowNode[] {
  const items = getImageStackItems(stack);
  if (items.length < 2 || codes.length !== items.length) return [];
  const connections = stack.imageArrayConnections ?? [];
  const shown = shownStackPosition(stack);
  const isRecorded = connections.some(({ nodeId }) => nodeId === stack.id);
  return items.map(({ url, aspectRatio, settings }, position) => {
    const connection = connections[position];
    const ownId = position === shown && !isRecorded ? stack.id : createNodeId();
    const place = {
      id: connection?.nodeId ?? ownId,
      calloutCode: connection?.calloutCode ?? codes[position],
      parentIds: connection?.parentIds ?? stack.parentIds,
      groupId: undefined,
    };
    const { original } = connection ?? {};
    if (original) return { ...showPicture(original, url), ...place };
    return {
      ...withOneVariation({ ...stack, ...(settings && { choice: undefined }), ...settings }),
      ...ONE_PICTURE,
      ...WHOLE,
      ...place,
      resultUrl: url,
      resultAspectRatio: aspectRatio,
    };
  });
}

/** A card of one picture makes one the next time, however many its stack was ordered with. */
function withOneVariation(node: WorkflowNode): WorkflowNode {
  if ((node.variationCount ?? 1) === 1) return node;
  const { choice } = { ...node, ...withNewChoice(node, { variationCount: 1 }) };
  const unchosen = [...(choice?.unchosen ?? []), 'variationCount' as const];
  return { ...node, variationCount: 1, choice: { ...choice, unchosen } };
}

/** Shows an edited picture in place of the one that it was made from. */
function showPicture(original: WorkflowNode, url: string): WorkflowNode {
  const node = { ...original, resultUrl: original.resultUrl ?? url };
  const before = shownPicture(node)?.url;
  if (before === url) return node;
  return {
    ...node,
    ...ONE_PICTURE,
    resultUrl: url,
    resultUrls: node.resultUrls?.map((other) => (other === before ? url : other)),
    carouselIndex: node.carouselIndex,
  };
}

/** Replaces the stack by its parts, each with its old connections. */
export function expandImageStackNode(
  all: readonly WorkflowNode[],
  stack: WorkflowNode,
  parts: readonly WorkflowNode[],
): readonly WorkflowNode[] {
  const connections = syncImageStackConnections(all, stack);
  if (!connections?.length) return all.flatMap((node) => (node.id === stack.id ? parts : node));

  const partIds = new Set(parts.map(({ id }) => id));
  const removed = new Set([stack.id, ...connections.map(({ nodeId }) => nodeId)]);
  const living = new Set([...all.map(({ id }) => id), ...partIds]);
  const isLiving = (id: string) => living.has(id) && (id !== stack.id || partIds.has(id));
  return all.flatMap((node) => {
    if (node.id === stack.id) {
      return parts.map((part, position) => ({
        ...part,
        parentIds: (connections[position]?.parentIds ?? part.parentIds).filter(isLiving),
      }));
    }
    if (partIds.has(node.id)) return [];
    return reconnect(node, removed, inputsFrom(connections, node.id));
  });
}
