import { type Fields, fieldsOf, filledTextOf, listOf, textOf } from '../fields.ts';
import { createNodeDisplayTitle, looksLikeNodeId } from '../node-title.ts';

/**
 * The labels of nodes, found by node id or by the name (`clientRef`) that the assistant gave a
 * node.
 */
export type AgentToolNodeLabels = ReadonlyMap<string, AgentToolNodeLabel>;

type ChangingLabels = Pick<Map<string, AgentToolNodeLabel>, 'get' | 'set'>;

export interface AgentToolNodeLabel {
  label: string;
  type?: string;
  modelLabel?: string;
  nodeId?: string;
  calloutCode?: string;
}

/** A node's label as shown in a tool card, with the id of the node that a click selects. */
export interface NodeLink {
  label: string;
  nodeId?: string;
}

const PLACEHOLDER = /^(?:node|tool|run|queue|project)[-_][a-z0-9_-]{6,}$/i;

function safeNodeLabel(title: unknown, type?: unknown, calloutCode?: unknown) {
  const text = textOf(title);
  const isInternal = !text || looksLikeNodeId(text) || PLACEHOLDER.test(text);
  const code = textOf(calloutCode);
  if (code) return `${code} - ${isInternal ? 'Untitled' : text}`;
  return isInternal ? fallbackLabel(type) : text;
}

function fallbackLabel(type: unknown) {
  const name = textOf(type) || 'Node';
  return name.toLowerCase() === 'node' ? 'Untitled node' : `${name} node`;
}

/** A node is named by its title, or else by the first words of its prompt. */
export function shownNodeLabel(node: Fields) {
  const title = createNodeDisplayTitle(node);
  return safeNodeLabel(title === node.type ? '' : title, node.type, node.calloutCode);
}

const keyOf = (reference: unknown) => {
  if (typeof reference === 'string') return reference;
  const { nodeId, clientRef } = fieldsOf(reference);
  return textOf(nodeId) || textOf(clientRef);
};

export const labelOf = (labels: AgentToolNodeLabels, reference: unknown) =>
  labels.get(keyOf(reference));

export function linkForRef(
  labels: AgentToolNodeLabels,
  reference: unknown,
  type?: unknown,
): NodeLink {
  const key = keyOf(reference);
  const known = labels.get(key);
  return {
    label: known?.label || fallbackLabel(known?.type || type),
    nodeId: known?.nodeId ?? (looksLikeNodeId(key) ? key : undefined),
  };
}

/** The names of the canvas's models by model id and alias. */
function modelNames(canvasContext: unknown) {
  const { imageModels, videoModels } = fieldsOf(fieldsOf(canvasContext).capabilities);
  const names = new Map<string, string>();
  for (const model of [...listOf(imageModels), ...listOf(videoModels)].map(fieldsOf)) {
    const name = filledTextOf(model.name);
    if (!name) continue;
    for (const id of [model.id, ...listOf(model.aliases)].map(textOf)) if (id) names.set(id, name);
  }
  return names;
}

const modelOf = ({ videoModel, imageModel }: Fields) => textOf(videoModel) || textOf(imageModel);

const labelsOfCanvases = new WeakMap<object, AgentToolNodeLabels>();

/** The labels of all nodes of a canvas. They are made once for each description of it. */
export function buildAgentToolNodeLabels(canvasContext: unknown): AgentToolNodeLabels {
  const canvas = fieldsOf(canvasContext);
  const known = labelsOfCanvases.get(canvas);
  if (known) return known;
  const labels = labelNodes(canvas);
  labelsOfCanvases.set(canvas, labels);
  return labels;
}

const labelsOnCanvas = new WeakMap<Fields, string>();

/** The label of a node of the canvas, of which few change between two descriptions. */
function labelOnCanvas(node: Fields) {
  const label = labelsOnCanvas.get(node) ?? shownNodeLabel(node);
  labelsOnCanvas.set(node, label);
  return label;
}

const describeNode = (
  node: Fields,
  nodeId: string | undefined,
  models: ReadonlyMap<string, string>,
): AgentToolNodeLabel => ({
  label: labelOnCanvas(node),
  type: filledTextOf(node.type) ?? 'Node',
  modelLabel: models.get(modelOf(node)),
  nodeId,
  calloutCode: filledTextOf(node.calloutCode),
});

function labelNodes(canvasContext: Fields) {
  const models = modelNames(canvasContext);
  const labels = new Map<string, AgentToolNodeLabel>();
  /** Some models name a node as people do, by its title or its number. */
  const byName = new Map<string, AgentToolNodeLabel>();
  for (const node of listOf(canvasContext.nodes).map(fieldsOf)) {
    const nodeId = filledTextOf(node.id);
    if (!nodeId) continue;
    const label = describeNode(node, nodeId, models);
    labels.set(nodeId, label);
    for (const name of [node.title, node.calloutCode].map(textOf)) byName.set(name, label);
  }
  for (const [name, label] of byName) if (name && !labels.has(name)) labels.set(name, label);
  return labels;
}

/**
 * A copy of the labels with the nodes that a tool call created or changed. A failed call changes
 * nothing.
 */
export function extendAgentToolNodeLabels(
  labels: AgentToolNodeLabels,
  toolCall: { toolName: string; input: unknown },
  result?: unknown,
  canvasContext?: unknown,
): AgentToolNodeLabels {
  const extended = new Map(labels);
  noteToolCallLabels(extended, toolCall, result, canvasContext);
  return extended;
}

/** Adds the nodes that a tool call created or changed to the labels. */
export function noteToolCallLabels(
  labels: ChangingLabels,
  toolCall: { toolName: string; input: unknown },
  result?: unknown,
  canvasContext?: unknown,
) {
  const { ok, createdNodeIds, appliedNodeControls } = fieldsOf(result);
  if (ok === false) return;
  const models = modelNames(canvasContext);
  const input = fieldsOf(toolCall.input);
  if (toolCall.toolName === 'createNodes') {
    for (const entry of listOf(input.nodes).map(fieldsOf)) {
      const clientRef = filledTextOf(entry.clientRef);
      if (!clientRef) continue;
      const nodeId = filledTextOf(fieldsOf(createdNodeIds)[clientRef]);
      const label = describeNode(entry, nodeId, models);
      labels.set(clientRef, label);
      if (nodeId) labels.set(nodeId, label);
    }
  }
  if (toolCall.toolName === 'updateNodes') {
    for (const { target, patch } of listOf(input.updates).map(fieldsOf)) {
      const key = keyOf(target);
      const nodeId = labels.get(key)?.nodeId ?? fieldsOf(target).nodeId;
      writeAgentToolNodeLabel(labels, key, { ...fieldsOf(patch), nodeId }, models);
    }
  }
  for (const control of listOf(appliedNodeControls).map(fieldsOf)) {
    writeAgentToolNodeLabel(labels, textOf(control.nodeId), control, models);
  }
}

/**
 * The labels of the nodes that a tool call names. Each card keeps only these: copies of all labels
 * of a large canvas would fill the memory.
 */
export function pickToolCallLabels(
  labels: Pick<AgentToolNodeLabels, 'get'>,
  toolCall: { input: unknown },
  result?: unknown,
) {
  const picked = new Map<string, AgentToolNodeLabel>();
  for (const key of namesIn(toolCall, result)) {
    const label = labels.get(key);
    if (!label) continue;
    picked.set(key, label);
    const { nodeId = key } = label;
    if (nodeId !== key) picked.set(nodeId, labels.get(nodeId) ?? label);
  }
  return picked;
}

function namesIn({ input }: { input: unknown }, result: unknown) {
  const { nodes, updates, connections, targets, nodeIds, nodeId } = fieldsOf(input);
  const { createdNodeIds, appliedNodeControls } = fieldsOf(result);
  const references = [
    nodeId,
    // Some models write lists as texts.
    ...(typeof nodeIds === 'string' ? nodeIds.split(/[\s,"[\]]+/) : listOf(nodeIds)),
    ...listOf(targets),
    ...listOf(nodes),
    ...listOf(updates).map((update) => fieldsOf(update).target),
    ...listOf(connections)
      .map(fieldsOf)
      .flatMap(({ source, target }) => [source, target]),
    ...Object.values(fieldsOf(createdNodeIds)),
    ...listOf(appliedNodeControls),
  ];
  return new Set(references.map(keyOf).filter(Boolean));
}

/** Updates the label of one node with the changed fields. */
export function writeAgentToolNodeLabel(
  labels: ChangingLabels,
  key: string,
  change: Fields,
  models: ReadonlyMap<string, string>,
) {
  if (!key) return;
  const known = labels.get(key);
  const title = textOf(change.title);
  const type = filledTextOf(change.type) ?? known?.type;
  const nodeId = filledTextOf(change.nodeId) ?? known?.nodeId;
  const label = {
    ...known,
    label: title ? safeNodeLabel(title, type, known?.calloutCode) : (known?.label ?? ''),
    type,
    nodeId,
    modelLabel: models.get(modelOf(change)) ?? known?.modelLabel,
  };
  labels.set(key, label);
  if (nodeId) labels.set(nodeId, label);
}

export const mergeAgentToolNodeLabels = (...indexes: AgentToolNodeLabels[]): AgentToolNodeLabels =>
  new Map(indexes.flatMap((labels) => [...labels]));
