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
import { findProducer, hasOutput } from './node-readiness.ts';
import { isLive, type QueueJob } from './queue-job.ts';

/** How many jobs of each kind can run at the same time. */
export const MAX_RUNNING_JOBS = { image: 5, video: 3 };

export const jobKindOf = (node: WorkflowNode) => (isVideoNode(node) ? 'video' : 'image');

/** The jobs of each node by its id, oldest first. */
export type Attempts = ReadonlyMap<string, readonly QueueJob[]>;

export interface MissingInput {
  parent: WorkflowNode;
  /** The parent's queued or running job, if it has one. */
  job: QueueJob | undefined;
}

/** The inputs that the job still has to wait for. */
export function findMissingInputs(
  { dependencies }: Pick<QueueJob, 'dependencies'>,
  node: WorkflowNode,
  nodes: NodeIndex,
  attempts: Attempts,
): readonly MissingInput[] {
  /** Whether the job needs a new result of this input, which isn't there yet. */
  const isAwaited = (input: WorkflowNode) => {
    const latest = attempts.get(input.id)?.at(-1);
    const isRenewed = latest ? latest.status === 'done' : input.status !== 'error';
    return isNodeAtWork(input) || (dependencies.includes(input.id) && !isRenewed);
  };
  return node.parentIds.flatMap((id) => {
    const parent = nodes.get(id);
    if (!parent || !canRunNode(parent)) return [];
    const maker = findProducer(parent, node, nodes);
    // A style can consist of text only, so it needs no result.
    const isThere = hasOutput(maker) || !canGenerateNode(maker);
    const missing = [parent, maker].find(isAwaited) ?? (isThere ? undefined : maker);
    return missing ? [{ parent: missing, job: attempts.get(missing.id)?.find(isLive) }] : [];
  });
}

/** Whether the input failed and isn't queued again, so that waiting for it is pointless. */
export const hasFailedForGood = ({ parent, job }: MissingInput) =>
  !job && parent.status === 'error';

export const quoteTitle = (node: WorkflowNode) => `“${createNodeDisplayTitle(node)}”`;

/** The reason why a queued node hasn't started, with the node that the person can start to continue. */
export interface Wait {
  reason: string;
  startNodeId?: string;
  startLabel?: string;
}

const attemptsOfJobs = new WeakMap<readonly QueueJob[], Attempts>();

export function attemptsIn(jobs: readonly QueueJob[]) {
  const attempts = attemptsOfJobs.get(jobs) ?? Map.groupBy(jobs, ({ nodeId }) => nodeId);
  attemptsOfJobs.set(jobs, attempts);
  return attempts;
}

/** Whether the node is in the queue until somebody starts it, and can be changed until then. */
export const isHeld = (nodeId: string, jobs: readonly QueueJob[]) =>
  attemptsIn(jobs).get(nodeId)?.find(isLive)?.held === true;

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
  const kind = jobKindOf(node);
  const things = kind === 'video' ? 'clips' : 'pictures';
  return { reason: `${MAX_RUNNING_JOBS[kind]} ${things} are made at a time` };
}

function thingOf(node: WorkflowNode) {
  if (isAudioNodeType(node.type)) return 'sound';
  return isVideoNode(node) ? 'clip' : 'picture';
}

function describeMissing({ parent, job }: MissingInput): Wait {
  const name = quoteTitle(parent);
  const start = { startNodeId: parent.id, startLabel: `Generate ${name}` };
  if (job?.held) return { reason: `Waits for ${name}, which Generate starts`, ...start };
  if (job || parent.status === 'loading') return { reason: `Waits for ${name}` };
  const thing = `${hasOutput(parent) ? 'new ' : ''}${thingOf(parent)}`;
  const trouble = parent.status === 'error' ? 'which failed' : `which has no ${thing} yet`;
  return { reason: `Waits for ${name}, ${trouble}`, ...start };
}
