import { Failure, messageOf } from '../failure.ts';
import type { GenerationResult } from '../generation-answers.ts';
import {
  describeGenerations,
  type ManagedFailure,
  type ManagedGeneration,
  type ManagedResult,
} from '../managed-generations.ts';
import { hasTaskEnded, LONGEST_TASK_MS, saysNothingIsThere } from '../services/follow-task.ts';
import type { OrderWatch } from '../services/paid-request.ts';
import type { ProviderStatusEvent } from '../services/provider-status.ts';
import { belongsToOrder, orderIdOf, variationJobIdsOf } from '../variation-jobs.ts';
import type {
  createMorlavexManagedMediaClient,
  ManagedVideoTask,
} from './morlavex-managed-media.ts';
import { DEFAULT_VIDEO_TIMEOUT_MS, GENERATION_TIMEOUT } from './polling.ts';

/** The kind of a task that consists of the addresses of finished pictures. */
const IMAGE_LINKS = 'image-links';

/** The pause before an unfinished task is asked for again after a failure. */
export const ASK_AGAIN_MS = 30_000;

interface Run {
  cancellation: AbortController;
  report?: ProviderStatusEvent;
}

/** The stored records of the generations. */
interface GenerationRecords {
  find(jobId: string): ManagedGeneration | undefined;
  keepTask(
    jobId: string,
    task: Pick<ManagedVideoTask, 'providerTaskId'> & { providerTaskKind: string },
  ): void;
  /** Keeps how often the whole waiting time has passed without a result. */
  keepWaits(jobId: string, waits: number): void;
  succeed(jobId: string, result: ManagedResult): void;
  fail(jobId: string, failure: ManagedFailure): void;
}

interface Options {
  client: ReturnType<typeof createMorlavexManagedMediaClient>;
  records: GenerationRecords;
  describeFailure(error: unknown): ManagedFailure;
  /** Called when a task failed to answer but may still finish. It should be resumed after a pause. */
  resumeLater(generation: ManagedGeneration): void;
}

/**
 * Runs generations with managed models and records how they go. Each has its record before it starts,
 * so that it can be resumed after a crash instead of being paid for again.
 */
export function createGenerationRuns({ client, records, describeFailure, resumeLater }: Options) {
  const running = new Map<string, Run>();
  /** The account whose keys the orders are sent with. */
  let payer: string | undefined;

  /** Sends the order of a generation and waits for its result. */
  function order(type: 'image' | 'video', jobId: string, request: object) {
    const keepTask = (providerTaskKind: string, providerTaskId: string) =>
      remember(() => records.keepTask(jobId, { providerTaskId, providerTaskKind }));
    return run(jobId, (watch) =>
      type === 'image'
        ? client.generateImage(request, {
            ...watch,
            orderId: jobId,
            onLinks: (links) => keepTask(IMAGE_LINKS, links.join(' ')),
          })
        : client.generateVideo(request, {
            ...watch,
            onTask: (task) => keepTask(task.providerTaskKind, task.providerTaskId),
          }),
    );
  }

  /** Waits for the result of a task that was started before a crash or a failure. */
  function resume({ jobId, type, model, prompt, providerTaskId }: ManagedGeneration) {
    const task = providerTaskId ?? '';
    return run(jobId, (watch) =>
      type === 'image'
        ? client.resumeImage({ imageModel: model, prompt, links: task.split(' ') }, watch)
        : client.resumeVideo({ videoModel: model, prompt, providerTaskId: task }, watch),
    );
  }

  const hasFinishedSibling = (jobId: string) =>
    variationJobIdsOf(orderIdOf(jobId)).some((id) => records.find(id)?.result);

  /** Whether nothing more is expected of a known task after this error. */
  function isOver({ jobId, type, startedAt, waits }: ManagedGeneration, error: unknown) {
    if (hasTaskEnded(error)) return true;
    const { code, cause } = error as Failure;
    if (code !== GENERATION_TIMEOUT) return false;
    // A picture that its host doesn't deliver must not hold back the others of the order.
    if (cause && type === 'image' && hasFinishedSibling(jobId)) return true;
    if (cause) {
      return saysNothingIsThere(cause) && Date.now() - Date.parse(startedAt) > LONGEST_TASK_MS;
    }
    const passed = (waits ?? 0) + 1;
    remember(() => records.keepWaits(jobId, passed));
    return passed * DEFAULT_VIDEO_TIMEOUT_MS >= LONGEST_TASK_MS;
  }

  /**
   * A known task fails only when the service says so, or when it says for a whole day that the task
   * isn't finished yet. Other errors leave it open.
   */
  async function run(
    jobId: string,
    work: (watch: OrderWatch) => Promise<ManagedResult>,
  ): Promise<GenerationResult> {
    const cancellation = new AbortController();
    running.set(jobId, { cancellation });
    try {
      const result = await work({
        cancelSignal: cancellation.signal,
        onStatus: (report) => running.set(jobId, { cancellation, report }),
      });
      remember(() => records.succeed(jobId, result));
      return result;
    } catch (error) {
      const known = records.find(jobId);
      if (known?.providerTaskId && !isOver(known, error)) {
        console.warn('[Generation] A managed task is asked for again:', messageOf(error));
        resumeLater(known);
        return describeGenerations([known]) as GenerationResult;
      }
      remember(() => records.fail(jobId, describeFailure(error)));
      throw error;
    } finally {
      running.delete(jobId);
    }
  }

  return {
    order,
    resume,
    isRunning: (jobId: string) => running.has(jobId),
    /** Marks a generation as running while it waits for its turn. */
    reserve: (jobId: string) => running.set(jobId, { cancellation: new AbortController() }),
    reportOf: (jobId: string) => running.get(jobId)?.report,
    /** Stops an order if nothing of it is at its service, and returns whether it did. */
    withdraw(orderId: string) {
      const open = [orderId, ...variationJobIdsOf(orderId)]
        .filter((jobId) => records.find(jobId)?.status === 'running')
        .map((jobId) => running.get(jobId));
      const isUnsent = open.length > 0 && open.every((one) => one?.report?.isOrdered === false);
      if (isUnsent) for (const one of open) one?.cancellation.abort();
      return isUnsent;
    },
    /** Stops orders that haven't been sent. The results of others are saved in the media history. */
    cancelUnsent(orderId: string) {
      for (const [jobId, { cancellation }] of running) {
        if (belongsToOrder(jobId, orderId)) cancellation.abort();
      }
    },
    /**
     * Called whenever the keys of an account have arrived. Orders of another one that haven't been sent
     * yet are stopped, since this account would pay for them.
     */
    serveAccount(userId: string | undefined) {
      if (!userId) return;
      if (payer !== undefined && payer !== userId) {
        for (const { cancellation } of running.values()) cancellation.abort();
      }
      payer = userId;
    },
    /** The number of running generations that can't be resumed after a restart. */
    countUnrecoverable: () =>
      [...running.keys()].filter((jobId) => !records.find(jobId)?.providerTaskId).length,
  };
}

/** The answer to an order whose job is already known. It throws the stored failure of a failed one. */
export function answerKnownJob(known: ManagedGeneration) {
  if (!known.failure) return describeGenerations([known]) as GenerationResult;
  const { message, ...fields } = known.failure;
  throw new Failure(message, fields);
}

/** Updates a record of a paid generation. A full disk must not stop the generation itself. */
export function remember(write: () => void) {
  try {
    write();
  } catch (error) {
    console.error('[Generation] The record of managed generations failed:', messageOf(error));
  }
}
