import { messageOf } from '../../shared/failure.ts';
import type { Canvas } from '../document/store.ts';
import type { GenerationJob, NodeGenerator } from './node-generator.ts';
import type { QueueJob } from './queue-job.ts';
import { logQueue, snapshotNode } from './queue-log.ts';
import type { QueueStore } from './queue-store.ts';

interface LauncherOptions {
  canvas: Canvas;
  queue: Pick<QueueStore, 'store' | 'handle'>;
  generator: NodeGenerator;
  afterDrawing(work: () => void): void;
}

/** What is known of the jobs while one project is open. */
interface Session {
  /** By job and not by node: a node may be queued again at once. */
  launched: Set<string>;
  resumed: ReadonlySet<string>;
}

export type Launcher = ReturnType<typeof createLauncher>;

/** Has the nodes made whose jobs run. */
export function createLauncher({ canvas, queue, generator, afterDrawing }: LauncherOptions) {
  let session: Session | undefined = { launched: new Set(), resumed: new Set() };
  let isLaunching = false;

  /** One at a time: each start changes the canvas, and the window has to draw in between. */
  function launch() {
    const own = session;
    if (isLaunching || !own) return;
    const job = queue.store
      .getState()
      .jobs.find(({ status, jobId }) => status === 'running' && !own.launched.has(jobId));
    if (!job) return;
    isLaunching = true;
    own.launched.add(job.jobId);
    start(job, own);
    afterDrawing(() => {
      isLaunching = false;
      launch();
    });
  }

  async function start({ nodeId, runId, jobId }: QueueJob, own: Session) {
    const { runs } = queue.store.getState();
    const run = runs.find((one) => one.runId === runId);
    const isWanted = () =>
      own === session &&
      queue.store.getState().jobs.some((job) => job.jobId === jobId && job.status === 'running');
    const job: GenerationJob = {
      runId,
      jobId,
      askedAt: Date.parse(run?.createdAt ?? '') || Date.now(),
      isResumed: own.resumed.has(jobId),
      isWanted,
    };
    let message = 'Queue job failed during generation.';
    try {
      await generator.generate(nodeId, job);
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

    /** A project opens: what was launched for the one before is no longer wanted. */
    reset() {
      session = { launched: new Set(), resumed: new Set() };
    },

    /** These jobs were under way when the project was open the last time. */
    resume(jobIds: readonly string[]) {
      if (session) session.resumed = new Set(jobIds);
    },

    /** Whatever is still being made then no longer counts. */
    close() {
      session = undefined;
    },
  };
}
