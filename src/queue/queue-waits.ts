import { createNodeDisplayTitle } from '../../shared/node-title.ts';
import {
  canGenerateNode,
  canRunNode,
  isAudioNodeType,
  isNodeAtWork,
  isVideoNode,
  type WorkflowNode,
} from '../../shared/workflow-node.ts';
import type { NodeIndex } from '../document/node-index.ts';
import { findMaker, hasOutput } from './node-readiness.ts';
import { isLive, type QueueJob } from './queue-job.ts';

/** How many are made at the same time. */
export const LIMITS = { image: 5, video: 3 };

export const kindOf = (node: WorkflowNode) => (isVideoNode(node) ? 'video' : 'image');

/** All jobs of each node, oldest first. */
export type Attempts = ReadonlyMap<string, readonly QueueJob[]>;

export interface MissingInput {
  parent: WorkflowNode;
  /** The parent's own job, when there is one under way. */
  job: QueueJob | undefined;
}

/** What a job can't start without, and does not have yet. */
export function findMissingInputs(
  { dependencies }: Pick<QueueJob, 'dependencies'>,
  node: WorkflowNode,
  nodes: NodeIndex,
  attempts: Attempts,
): readonly MissingInput[] {
  /** Whoever waited for a new result is not content with the old one. */
  const isAwaited = (input: WorkflowNode) => {
    const latest = attempts.get(input.id)?.at(-1);
    const isRenewed = latest ? latest.status === 'done' : input.status !== 'error';
    return isNodeAtWork(input) || (dependencies.includes(input.id) && !isRenewed);
  };
  return node.parentIds.flatMap((id) => {
    const parent = nodes.get(id);
    if (!parent || !canRunNode(parent)) return [];
    const maker = findMaker(parent, node, nodes);
    // A style may consist of words alone.
    const isThere = hasOutput(maker) || !canGenerateNode(maker);
    const missing = [parent, maker].find(isAwaited) ?? (isThere ? undefined : maker);
    return missing ? [{ parent: missing, job: attempts.get(missing.id)?.find(isLive) }] : [];
  });
}

/** Whether the input failed and nobody makes it again: to wait for it would be to wait for ever. */
export const isLost = ({ parent, job }: MissingInput) => !job && parent.status === 'error';

export const nameOf = (node: WorkflowNode) => `“${createNodeDisplayTitle(node)}”`;

/** Why a queued node has not started, and what the person can start to bring it on. */
export interface Wait {
  reason: string;
  startNodeId?: string;
  startLabel?: string;
}

const attemptsOfJobs = new WeakMap<readonly QueueJob[], Attempts>();

function attemptsIn(jobs: readonly QueueJob[]) {
  const attempts = attemptsOfJobs.get(jobs) ?? Map.groupBy(jobs, ({ nodeId }) => nodeId);
  attemptsOfJobs.set(jobs, attempts);
  return attempts;
}

export function describeWait(
  nodeId: string,
  jobs: readonly QueueJob[],
  nodes: NodeIndex,
): Wait | undefined {
  const attempts = attemptsIn(jobs);
  const job = attempts.get(nodeId)?.find(isLive);
  const node = nodes.get(nodeId);
  if (!node || job?.status !== 'queued') return undefined;
  if (job.held) {
    return { reason: 'Generate starts it', startNodeId: nodeId, startLabel: 'Generate' };
  }
  if (job.awaitingPromptImprovement) return { reason: 'Its prompt is being improved' };
  const [missing] = findMissingInputs(job, node, nodes, attempts);
  if (missing) return describeMissing(missing);
  const kind = kindOf(node);
  const things = kind === 'video' ? 'clips' : 'pictures';
  return { reason: `${LIMITS[kind]} ${things} are made at a time` };
}

function thingOf(node: WorkflowNode) {
  if (isAudioNodeType(node.type)) return 'sound';
  return isVideoNode(node) ? 'clip' : 'picture';
}

function describeMissing({ parent, job }: MissingInput): Wait {
  const name = nameOf(parent);
  const start = { startNodeId: parent.id, startLabel: `Generate ${name}` };
  if (job?.held) return { reason: `Waits for ${name}, which Generate starts`, ...start };
  if (job || parent.status === 'loading') return { reason: `Waits for ${name}` };
  const thing = `${hasOutput(parent) ? 'new ' : ''}${thingOf(parent)}`;
  const trouble = parent.status === 'error' ? 'which failed' : `which has no ${thing} yet`;
  return { reason: `Waits for ${name}, ${trouble}`, ...start };
}
