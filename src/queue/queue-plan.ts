import { changedSettings, pickModelSettings } from '../../shared/generation-settings.ts';
import { getImageGenerationAttemptCount } from '../../shared/providers.ts';
import {
  canGenerateNode,
  canRunNode,
  isImportedNode,
  type WorkflowNode,
} from '../../shared/workflow-node.ts';
import { trimKindOf } from '../document/inputs/trim-source.ts';
import { indexNodes, type NodeIndex } from '../document/node-index.ts';
import { hasOutput, passesInputOn } from './node-readiness.ts';
import type { FailurePolicy, QueueJob, QueueOrigin, QueueRun } from './queue-job.ts';

interface PlanOptions {
  /** With "dependency_graph", inputs of the targets that have no result yet are planned too. */
  mode: 'targets_only' | 'dependency_graph';
  /** Imported nodes to generate anyway. Others keep their media. */
  remakeNodeIds?: readonly string[];
  origin?: QueueOrigin;
  failurePolicy?: FailurePolicy;
  runId?: string;
  now?: string;
}

export interface QueuePlan {
  run: QueueRun;
  jobs: readonly QueueJob[];
  /** Node ids in levels. The nodes of a level depend only on earlier levels. */
  parallelGroups: readonly (readonly string[])[];
}

/** Plans a run with one job for each node. Throws when the nodes depend on each other in a circle. */
export function buildQueuePlan(
  nodes: readonly WorkflowNode[],
  targetNodeIds: readonly string[],
  { mode, remakeNodeIds = [], ...given }: PlanOptions,
): QueuePlan {
  const { origin = 'user', failurePolicy = 'halt_dependents' } = given;
  const { runId = `queue-run-${crypto.randomUUID()}`, now = new Date().toISOString() } = given;
  const index = indexNodes(nodes);
  const meant =
    mode === 'dependency_graph'
      ? findUnfinished(targetNodeIds, index)
      : targetNodeIds.flatMap((id) => index.get(id) ?? []).filter(canRunNode);
  const planned = meant.filter((node) => !isImportedNode(node) || remakeNodeIds.includes(node.id));
  const plannedIds = new Set(planned.map(({ id }) => id));
  const jobs = planned.map(
    (node, order): QueueJob => ({
      jobId: `${runId}:${node.id}`,
      runId,
      nodeId: node.id,
      jobType: trimKindOf(node) ? 'media_op' : 'generation',
      ...readInputs(node),
      dependencies: [...new Set(node.parentIds)].filter((id) => plannedIds.has(id)).sort(),
      status: 'queued',
      failurePolicy,
      held: false,
      order,
      updatedAt: now,
    }),
  );
  return {
    run: { runId, origin, createdAt: now, status: 'queued' },
    jobs,
    parallelGroups: groupByLevel(jobs),
  };
}

export const countGenerations = (node: WorkflowNode) =>
  (node.type === 'Image'
    ? getImageGenerationAttemptCount(node.imageModel, node.variationCount)
    : 1) as 1 | 2 | 4;

const signatures = new WeakMap<WorkflowNode, string>();

/**
 * The node's settings and inputs as a text, to notice changes. Saved queues contain these texts, so
 * neither the fields nor their order may change.
 */
export function signInputs(node: WorkflowNode) {
  let signature = signatures.get(node);
  if (!signature) {
    signature = JSON.stringify({
      id: node.id,
      type: node.type,
      prompt: node.prompt,
      parentIds: node.parentIds,
      model: node.model,
      imageModel: node.imageModel,
      videoModel: node.videoModel,
      aspectRatio: node.aspectRatio,
      resolution: node.resolution,
      variationCount: node.variationCount,
      trimStart: node.trimStart,
      trimEnd: node.trimEnd,
      selectedVideoFrameTime: node.selectedVideoFrameTime,
      selectedVideoFrameSourceNodeId: node.selectedVideoFrameSourceNodeId,
    });
    signatures.set(node, signature);
  }
  return signature;
}

/** The prompt that the node had when its settings were written as this text. */
export const promptOf = (signature: string): unknown => JSON.parse(signature).prompt;

/** The fields of a job that describe the current state of its node. */
export const readInputs = (node: WorkflowNode) => ({
  inputSignature: signInputs(node),
  settings: pickModelSettings(node),
  expectedGenerationCount: countGenerations(node),
});

/** Whether the node has changed since the job was planned. */
export const isOutdated = (
  { inputSignature, settings }: Pick<QueueJob, 'inputSignature' | 'settings'>,
  node: WorkflowNode,
) =>
  inputSignature !== signInputs(node) ||
  (settings !== undefined && changedSettings(settings, node) !== undefined);

/** The targets and all of their inputs that have no result yet, inputs first. */
function findUnfinished(targetIds: readonly string[], index: NodeIndex) {
  const targets = new Set(targetIds);
  const finished = new Set<string>();
  const path = new Set<string>();
  const found: WorkflowNode[] = [];

  function visit(id: string) {
    if (finished.has(id)) return;
    if (path.has(id)) throw new Error(`Cycle detected in queue graph at ${id}`);
    const node = index.get(id);
    if (!node) return;
    path.add(id);
    node.parentIds.forEach(visit);
    path.delete(id);
    finished.add(id);
    const isNeeded = targets.has(id) || !(hasOutput(node) || passesInputOn(node, index));
    if (isNeeded && canGenerateNode(node)) found.push(node);
  }

  targetIds.forEach(visit);
  return found;
}

function groupByLevel(jobs: readonly QueueJob[]) {
  const placed = new Set<string>();
  const levels: string[][] = [];
  let left = jobs;
  while (left.length > 0) {
    const level = left
      .filter(({ dependencies }) => dependencies.every((id) => placed.has(id)))
      .map(({ nodeId }) => nodeId)
      .sort();
    if (level.length === 0) throw new Error('Queue graph has unresolved dependencies');
    for (const id of level) placed.add(id);
    levels.push(level);
    left = left.filter(({ nodeId }) => !placed.has(nodeId));
  }
  return levels;
}
