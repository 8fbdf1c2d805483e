/*
 * Runs a queue and a canvas in memory against a provider that answers only once `finish` is
 * called. The generator sets a node to loading, waits in `ask` and then writes the outcome to the
 * node. Windows that are given the same provider and storage share their orders and saved texts,
 * which lets a second window go on with the jobs of a first.
 */
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { EMPTY_DOCUMENT } from '../document/document.ts';
import { createCanvas } from '../document/store.ts';
import type { NodeGenerator } from './node-generator.ts';
import { createQueue } from './queue.ts';
import type { QueueStorage } from './queue-snapshot.ts';

type Outcome = 'success' | 'error' | 'thrown';

/** A provider that takes money once for a job, and answers the same to whoever asks again. */
export function createFakeProvider() {
  // A job without an outcome is still under way. `tell` holds one wake-up function for each caller
  // that waits.
  const jobs = new Map<string, { nodeId: string; outcome?: Outcome; tell: Set<() => void> }>();
  return {
    jobs,
    /** Given up with their nodes. This provider can't stop them. */
    abandoned: [] as string[],
    underWay: () => [...jobs].filter(([, { outcome }]) => !outcome).map(([jobId]) => jobId),
    async ask(jobId: string, nodeId: string): Promise<Outcome> {
      const job = jobs.get(jobId) ?? { nodeId, tell: new Set() };
      jobs.set(jobId, job);
      // A finished job answers at once, so asking again under the same id neither waits nor adds
      // an order.
      if (!job.outcome) await new Promise<void>((done) => job.tell.add(done));
      return job.outcome!;
    },
    async finish(jobId: string, outcome: Outcome = 'success') {
      const job = jobs.get(jobId)!;
      // The outcome must be set before the callers wake, because `ask` reads it then. The job must
      // have been asked for already.
      job.outcome = outcome;
      for (const tell of job.tell) tell();
      await settled();
    },
  };
}

/**
 * The timer fires after all pending microtasks, including those they add, so promise chains have
 * run by then.
 */
export const settled = () => new Promise((done) => setTimeout(done));

export const createFakeStorage = () => {
  const texts = new Map<string, string>();
  const storage: QueueStorage = {
    getItem: (key) => texts.get(key) ?? null,
    setItem: (key, text) => texts.set(key, text),
    removeItem: (key) => texts.delete(key),
  };
  return { ...storage, texts };
};

/** A window with a project open, whose nodes are made by the fake provider. */
export async function openWindow(
  nodes: readonly WorkflowNode[],
  { provider = createFakeProvider(), storage = createFakeStorage(), workflowId = 'w' } = {},
) {
  const canvas = createCanvas();
  const improving = new Set<string>();
  const improved = new Set<() => void>();
  const change = (id: string, patch: Partial<WorkflowNode>) =>
    canvas.amend({ kind: 'patch', id, patch });

  const generator: NodeGenerator = {
    async generate(nodeId, { jobId, isWanted }) {
      change(nodeId, { status: 'loading' });
      const outcome = await provider.ask(jobId, nodeId);
      // This comes before the outcomes, so an unwanted job neither changes its node nor throws.
      if (!isWanted()) return;
      // The node stays "loading" here, unlike after "error", which is written to the node itself.
      if (outcome === 'thrown') throw new Error('The connection broke');
      if (outcome === 'error') change(nodeId, { status: 'error', errorMessage: 'No credit' });
      else {
        const providerGeneration = { providerId: 'p', modelId: 'm', generatedAt: inAMoment() };
        change(nodeId, { status: 'success', resultUrl: `/${jobId}.png`, providerGeneration });
      }
    },
    cancel(nodeId) {
      const node = canvas.getNode(nodeId);
      // The provider isn't told, so the job stays in `underWay` and `generate` goes on waiting for
      // it.
      if (node) change(nodeId, { status: node.resultUrl ? 'success' : 'idle' });
    },
    abandon(_nodeId, jobId) {
      provider.abandoned.push(jobId);
    },
  };
  const queue = createQueue(
    canvas,
    generator,
    {
      isRunning: (id) => improving.has(id),
      subscribe: (listener) => {
        improved.add(listener);
        return () => improved.delete(listener);
      },
    },
    storage,
    (work) => work(),
  );
  const open = async (opened: readonly WorkflowNode[], id: string | undefined) => {
    canvas.open({ ...EMPTY_DOCUMENT, nodes: opened }, { workflowId: id, revision: 1 });
    await settled();
  };
  await open(nodes, workflowId);

  return {
    canvas,
    queue,
    provider,
    storage,
    open,
    jobs: () => queue.store.getState().jobs,
    /** Each job as "node status", in queue order. */
    states: () => queue.store.getState().jobs.map(({ nodeId, status }) => `${nodeId} ${status}`),
    node: (id: string) => canvas.getNode(id)!,
    improve(id: string, isRunning: boolean) {
      if (isRunning) improving.add(id);
      else improving.delete(id);
      // The set changes first, so that listeners that call `isRunning` get the new answer.
      for (const listener of improved) listener();
    },
  };
}

/** The clock may not have moved since the job began. */
const inAMoment = () => new Date(Date.now() + 1).toISOString();

/** What a save makes of the nodes: nothing is under way in a stored project. */
export const asSaved = (nodes: readonly WorkflowNode[]): WorkflowNode[] =>
  nodes.map((node) => ({ ...node, status: node.resultUrl ? 'success' : 'idle' }));
