/*
 * Turns the assistant's description of the canvas into small, plain answers for outside agents: an
 * overview, node details and the usable models. Each projection first checks the agent's input and
 * throws a `Failure` with advice if it is wrong, then picks a page or the named items and shortens
 * them. What was shortened is collected in a `cutPaths` array that belongs to one call and is
 * returned as `truncatedFields`. The overview and the details carry the same revision for the same
 * canvas, so an agent can tell whether it changed between two reads.
 */
import type { AgentCanvasContext, AgentCanvasNode } from '../agent/canvas-context.ts';
import { Failure } from '../failure.ts';
import { fnv1a } from '../hash-text.ts';
import type { WorkflowNode } from '../workflow-node.ts';
import { bounded, MAX_ITEMS, MAX_TITLE_LENGTH, readPage, takePage } from './bounded.ts';

/**
 * The results that a node shows now. They come from the live canvas, since the assistant's
 * description of it has no result addresses.
 */
export interface McpNodeOutput
  extends Pick<
    WorkflowNode,
    'resultUrl' | 'resultUrls' | 'lastFrame' | 'carouselIndex' | 'selectedVideoFrameUrl'
  > {
  nodeId: string;
}

type Input = Record<string, unknown>;

/** A short hash of a value, by which an agent sees whether the canvas has changed. */
export const revision = (value: unknown) => hashJson(value).toString(16).padStart(8, '0');

/**
 * Hashes the value's JSON item by item, since the JSON of a whole large canvas would block the
 * window.
 */
function hashJson(value: unknown, before?: number): number {
  // `before` is the hash of the text so far, which `fnv1a` continues. `JSON.stringify` returns
  // undefined for undefined, which JSON writes as null inside a list.
  if (!Array.isArray(value)) return fnv1a(JSON.stringify(value) ?? 'null', before);
  let hash = fnv1a('[', before);
  for (const [place, item] of value.entries()) {
    // The commas and brackets are hashed as well, so that `[1, 2]` runs through "[", "1", ",",
    // "2", "]" and ends at the same hash as the text "[1,2]".
    hash = hashJson(item, place === 0 ? hash : fnv1a(',', hash));
  }
  return fnv1a(']', hash);
}

/**
 * Takes the whole canvas, not the page that was asked for, so all pages of an unchanged canvas
 * share one revision. The order of this list is part of the hash. The viewport is in it, so
 * scrolling the canvas changes the revision too.
 */
const revisionOf = (context: AgentCanvasContext, outputs: readonly McpNodeOutput[]) =>
  revision([
    context.nodes,
    context.edges,
    context.selectedNodeIds,
    context.groups,
    context.viewport,
    context.workflowTitle,
    outputs,
  ]);

const titleOf = (title: unknown) => String(title ?? '').slice(0, MAX_TITLE_LENGTH);

/**
 * An agent sees `truncatedFields` only if something was cut.
 */
const toldOf = (truncatedFields: readonly string[]) =>
  truncatedFields.length > 0 ? { truncatedFields } : {};

/** An overview of the canvas, one page of nodes at a time. */
export function projectMcpCanvas(
  context: AgentCanvasContext,
  outputs: readonly McpNodeOutput[],
  input: Input,
) {
  const { items, next } = takePage(context.nodes, readPage(input));
  const cutPaths: string[] = [];
  // If a node has several outputs here, the last one wins.
  const outputOf = new Map(outputs.map((output) => [output.nodeId, output]));
  // Grouping the edges once saves a search through all of them for each node on the page.
  const parentsOf = Map.groupBy(context.edges, ({ childId }) => childId);

  function describeNode(node: AgentCanvasNode) {
    const { id, type, status, x, y } = node;
    // A node's own list wins even if it is empty. The edges are used only when there is no list.
    const parentIds = node.parentIds ?? (parentsOf.get(id) ?? []).map(({ parentId }) => parentId);
    // An output replaces the node's own addresses as a pair; the two sources aren't mixed.
    const { resultUrl, resultUrls } = outputOf.get(id) ?? node;
    // `titleOf` cuts silently, so the path is noted here. A title of exactly 200 characters is
    // whole and isn't reported.
    if ((node.title?.length ?? 0) > MAX_TITLE_LENGTH) cutPaths.push(`nodes.${id}.title`);
    const hasMoreParents = parentIds.length > MAX_ITEMS;
    if (hasMoreParents) cutPaths.push(`nodes.${id}.parentIds`);
    return {
      id,
      type,
      title: titleOf(node.title),
      status,
      ...(Number.isFinite(x) && { x }),
      ...(Number.isFinite(y) && { y }),
      modelId: node.videoModel || node.imageModel || node.model || null,
      parentIds: parentIds.slice(0, MAX_ITEMS),
      hasResult: Boolean(context.nodeAffordances[id]?.hasResult || resultUrl || resultUrls?.length),
      ...(hasMoreParents && { parentCount: parentIds.length }),
    };
  }

  // This fills `cutPaths` and so must run before `toldOf` reads it below.
  const nodes = items.map(describeNode);
  const { groups, selectedNodeIds } = context;
  // Groups aren't paged, so each page repeats them. One path stands for both cases: too many
  // groups, or too many nodes in one of them.
  if (groups.length > MAX_ITEMS || groups.some(({ nodeIds }) => nodeIds.length > MAX_ITEMS)) {
    cutPaths.push('groups');
  }
  if (selectedNodeIds.length > MAX_ITEMS) cutPaths.push('selectedNodeIds');
  return {
    ok: true,
    workflowId: context.workflowId,
    context: {
      workflowTitle: titleOf(context.workflowTitle),
      nodes,
      selectedNodeIds: selectedNodeIds.slice(0, MAX_ITEMS),
      viewport: context.viewport,
      groups: groups.slice(0, MAX_ITEMS).map(({ id, label, nodeIds }) => ({
        id,
        label: titleOf(label),
        nodeIds: nodeIds.slice(0, MAX_ITEMS),
      })),
    },
    revision: revisionOf(context, outputs),
    nodeCount: context.nodes.length,
    ...next,
    ...toldOf(cutPaths),
  };
}

/** The prompts, settings and results of up to 20 nodes. */
export function projectMcpNodeDetails(
  context: AgentCanvasContext,
  outputs: readonly McpNodeOutput[],
  { nodeIds }: Input,
) {
  if (!isTextList(nodeIds, 20)) throw new Failure('getNodeDetails requires 1-20 exact nodeIds.');
  // The set drops repeated ids. Otherwise, `['a', 'a']` would find one node for two ids and fail
  // the check below.
  const chosen = new Set(nodeIds);
  const nodes = context.nodes.filter(({ id }) => chosen.has(id));
  // One unknown id fails the whole request, so an agent never gets a partial answer without
  // noticing.
  if (nodes.length !== chosen.size) {
    throw new Failure('Unknown nodeIds. Read getCanvas to choose existing nodes.');
  }
  // Nodes without affordances are left out instead of being listed as undefined.
  const affordances = nodes.flatMap(({ id }) => {
    const own = context.nodeAffordances[id];
    return own ? [[id, own] as const] : [];
  });
  // The calls of `bounded` and `outputsFor` below add to this array while the object is built from
  // top to bottom, so `toldOf` has to stay last.
  const cutPaths: string[] = [];
  return {
    ok: true,
    workflowId: context.workflowId,
    revision: revisionOf(context, outputs),
    nodes: bounded(nodes, 'nodes', cutPaths),
    nodeAffordances: bounded(Object.fromEntries(affordances), 'nodeAffordances', cutPaths),
    outputs: outputsFor(outputs, chosen, cutPaths),
    ...toldOf(cutPaths),
  };
}

/**
 * The path holds the node's id and not its place, so a cut stays clear after the filtering:
 * `outputs.a.resultUrl`.
 */
export const outputsFor = (
  outputs: readonly McpNodeOutput[],
  chosenIds: ReadonlySet<string>,
  cutPaths: string[],
) =>
  outputs
    .filter(({ nodeId }) => chosenIds.has(nodeId))
    .map((output) => bounded(output, `outputs.${output.nodeId}`, cutPaths));

/**
 * An empty list is refused as well, so callers can rely on at least one non-empty text.
 */
const isTextList = (value: unknown, most: number): value is string[] =>
  Array.isArray(value) &&
  value.length >= 1 &&
  value.length <= most &&
  value.every((item) => typeof item === 'string' && item !== '');

/** The models that can be used on the canvas now. */
export function projectMcpCapabilities(context: AgentCanvasContext, input: Input) {
  const wantedPage = readPage(input);
  const { type, detail, providerId, modelIds } = readFilters(input);
  const { capabilities } = context;
  // Images come before videos in one list, and an offset counts across both.
  const inventory = [
    ...capabilities.imageModels.map((model) => ({ ...model, type: 'image' })),
    ...capabilities.videoModels.map((model) => ({ ...model, type: 'video' })),
  ];
  // Ids are checked against the whole inventory, before the filters. A known video model asked for
  // with the type "image" therefore gives an empty list, not this error.
  if (modelIds?.some((wanted) => !inventory.some(({ id }) => id === wanted))) {
    throw new Failure('Unknown modelIds. Read the compact getCapabilities inventory first.');
  }
  const models = inventory.filter(
    (model) =>
      (type === undefined || model.type === type) &&
      (providerId === undefined || model.provider === providerId) &&
      (modelIds === undefined || modelIds.includes(model.id)),
  );
  // Naming models is enough to get their full entries, even if `detail` is "summary".
  const isFull = detail === 'full' || modelIds !== undefined;
  const { items, next } = takePage(models, wantedPage);
  const cutPaths: string[] = [];
  return {
    ok: true,
    workflowId: context.workflowId,
    modelCount: models.length,
    models: bounded(isFull ? items : items.map(summarize), 'models', cutPaths),
    supportedNodeTypes: capabilities.supportedNodeTypes,
    validatedProviderIds: capabilities.validatedProviderIds,
    availableReferenceAssets: bounded(
      context.availableReferenceAssets,
      'availableReferenceAssets',
      cutPaths,
    ),
    ...next,
    ...toldOf(cutPaths),
  };
}

interface Listed {
  id: string;
  name: string;
  provider: string;
  type: string;
  recommended?: boolean;
}

/**
 * `recommended: false` is kept; the field is missing only if the model doesn't have it.
 */
const summarize = ({ id, name, provider, type, recommended }: Listed) => ({
  id,
  name,
  provider,
  type,
  ...(recommended !== undefined && { recommended }),
});

/**
 * Refuses wrong values instead of ignoring them, since an ignored filter would return too many
 * models. An undefined filter means no restriction, and an undefined `detail` works like
 * "summary".
 */
function readFilters({ type, detail, providerId, modelIds }: Input) {
  if (type !== undefined && type !== 'image' && type !== 'video') {
    throw new Failure('type must be image or video.');
  }
  if (detail !== undefined && detail !== 'summary' && detail !== 'full') {
    throw new Failure('detail must be summary or full.');
  }
  if (providerId !== undefined && (typeof providerId !== 'string' || !providerId)) {
    throw new Failure('providerId must be a non-empty string.');
  }
  if (modelIds !== undefined && !isTextList(modelIds, MAX_ITEMS)) {
    throw new Failure('modelIds must contain 1-100 exact model IDs.');
  }
  return { type, detail, providerId, modelIds };
}
