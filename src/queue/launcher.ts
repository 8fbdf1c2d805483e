import { Failure, messageOf } from '../../shared/failure.ts';
import type { NodeIndex } from '../document/node-index.ts';
import type { Canvas } from '../document/store.ts';
import type { GenerationJob, NodeGenerator } from './node-generator.ts';
import type { QueueJob } from './queue-job.ts';
import { logQueue, snapshotNode } from './queue-log.ts';
import { promptOf } from './queue-plan.ts';
import type { QueueStore } from './queue-store.ts';
import { OUTDATED } from './steps/dispatch-jobs.ts';

interface LauncherOptions {
  canvas: Canvas;
  queue: Pick<QueueStore, 'store' | 'handle' | 'nodesFor'>;
  generator: NodeGenerator;
  afterDrawing(work: () => void): void;
}

/** The jobs that were started since the project was opened. */
interface Session {
  /** Ids of jobs, not of nodes, because a node can be queued again right away. */
  launched: Set<string>;
  /** For each job that is about to be launched, the nodes as they were when its turn came. */
  nodes: ReadonlyMap<string, NodeIndex>;
  resumed: ReadonlySet<string>;
}

export type Launcher = ReturnType<typeof createLauncher>;

/** Starts the generation of each job that the queue has set to "running". */
export function createLauncher({ canvas, queue, generator, afterDrawing }: LauncherOptions) {
  const newSession = (): Session => ({ launched: new Set(), nodes: new Map(), resumed: new Set() });
  let session: Session | undefined = newSession();
  let isLaunching = false;

  /** Starts one job, then the next after the window has drawn. Each start changes the canvas. */
  function launch() {
    const own = session;
    if (!own) return;
    const due = queue.store
      .getState()
      .jobs.filter(({ status, jobId }) => status === 'running' && !own.launched.has(jobId));
    const shown = own.nodes;
    own.nodes = new Map(due.map((job) => [job.jobId, shown.get(job.jobId) ?? queue.nodesFor(job)]));
    const [job] = due;
    if (isLaunching || !job) return;
    isLaunching = true;
    own.launched.add(job.jobId);
    start(job, own);
    afterDrawing(() => {
      isLaunching = false;
      launch();
    });
  }

  async function start({ nodeId, runId, jobId, inputSignature }: QueueJob, own: Session) {
    const { runs } = queue.store.getState();
    const run = runs.find((one) => one.runId === runId);
    const isWanted = () =>
      own === session &&
      queue.store.getState().jobs.some((job) => job.jobId === jobId && job.status === 'running');
    const job: GenerationJob = {
      runId,
      jobId,
      askedAt: Date.parse(run?.createdAt ?? '') || Date.now(),
      nodes: own.nodes.get(jobId)!,
      isResumed: own.resumed.has(jobId),
      isWanted,
      requireSamePrompt() {
        const prompt = canvas.getNode(nodeId)?.prompt;
        if (prompt !== promptOf(inputSignature)) throw new Failure(OUTDATED);
      },
    };
    let message = 'Queue job failed during generation.';
    try {
      await generator.generateJob(nodeId, job);
      if (canvas.getNode(nodeId)?.status !== 'queued') return;
    } catch (error) {
      message = messageOf(error);
    }
    if (!isWanted()) return;
    logQueue('node:generate-error', { message, node: snapshotNode(canvas.getNode(nodeId)) });
    queue.handle({ kind: 'fail', jobId, message });
  }

  return {
    launch,

    /** Forgets the jobs of the previous project when another one opens. */
    reset() {
      session = newSession();
    },

    /** Marks jobs that were unfinished when their window or tab was closed. */
    resume(jobIds: readonly string[]) {
      if (session) session.resumed = new Set([...session.resumed, ...jobIds]);
    },

    /** Ignores the results of all generations that are still running. */
    close() {
      session = undefined;
    },
  };
}
