import { randomUUID } from 'node:crypto';
import { rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Failure, messageOf } from '../../shared/failure.ts';
import type { GenerationResult } from '../../shared/generation-answers.ts';
import type { ValidPayload } from '../../shared/ipc-contracts.ts';
import {
  describeGenerations,
  type ManagedGeneration,
  type ManagedResult,
  managedGenerationStatus,
  type NewGeneration,
} from '../../shared/managed-generations.ts';
import {
  createMorlavexManagedMediaClient,
  type ManagedMediaOptions,
} from '../../shared/managed-media/morlavex-managed-media.ts';
import { hasTaskEnded, LONGEST_TASK_MS } from '../../shared/services/follow-task.ts';
import type { OrderWatch } from '../../shared/services/paid-request.ts';
import { belongsToOrder } from '../../shared/variation-jobs.ts';
import { writeBeforeOrder } from '../db/write-before-order.ts';
import {
  saveAssetHistoryFromFile,
  saveAssetHistoryItem,
} from '../services/library/asset-history-store.ts';
import { mediaFoldersOf } from '../services/library/library-dir.ts';
import { UNFINISHED } from '../services/library/library-sidecar.ts';
import { notWritten } from '../services/providers/fetch-result.ts';
import {
  getManagedProviderCredential,
  onManagedCredentials,
  repairManagedProviderCredentials,
} from '../services/providers/managed-provider-credentials.ts';
import type { ProviderStatusEvent } from '../services/providers/provider-adapter.ts';
import { limitConcurrency } from '../utils/limit-concurrency.ts';
import { normalizeIpcError } from './ipc-errors.ts';
import { createLibraryMediaReader } from './library-media-reader.ts';
import {
  type ManagedGenerationRecords,
  openManagedGenerationRecords,
} from './managed-generation-records.ts';
import { managedMediaReceiver, managedMediaRelay } from './managed-media-relay.ts';
import { findSavedPictures } from './saved-pictures.ts';
import { createWaitingOrders } from './waiting-orders.ts';

/** Each may be a whole clip to download. */
const RESUMED_AT_ONCE = 4;

const ASK_AGAIN_MS = 30_000;
/** The whole clip has to come again. */
const FULL_DISK_PAUSE_MS = 60_000;
const ageOf = ({ startedAt }: ManagedGeneration) => Date.now() - Date.parse(startedAt);

/** The kind of task that is nothing but the addresses of finished pictures. */
const IMAGE_LINKS = 'image-links';

const OTHER_ACCOUNT = {
  message: 'Another account ordered this. Sign in with that account to fetch the result.',
};

export type ManagedGenerations = ReturnType<typeof createManagedGenerations>;

/**
 * Runs the generations of managed models and remembers them on disk: a job is submitted once,
 * whatever happens to the application, and its clip reaches the library.
 */
export function createManagedGenerations(
  libraryDir: string,
  pollOptions: Pick<ManagedMediaOptions, 'videoPollIntervalMs'> = {},
) {
  const folders = mediaFoldersOf(libraryDir);
  const client = createMorlavexManagedMediaClient({
    ...managedMediaRelay,
    ...pollOptions,
    getCredential: () => getManagedProviderCredential('media'),
    repairCredential: () => repairManagedProviderCredentials({ scope: 'media' }),
    readLibraryAsset: createLibraryMediaReader(libraryDir),
    receiveFile: (body) => receiveFile(folders.videosDir, body),
    ...managedMediaReceiver('media'),
    saveAsset({ data, ...asset }) {
      const item = {
        ...folders,
        ...asset,
        isPaid: true,
        taskId: asset.taskId ?? asset.metadata.providerTaskId,
      };
      if (typeof data === 'string') return saveAssetHistoryItem({ ...item, data });
      const { path: filePath, mediaType: mimeType } = data;
      return saveAssetHistoryFromFile({ ...item, filePath, mimeType, isTemporary: true });
    },
  });

  let opened: ManagedGenerationRecords | undefined;
  const records = () => {
    opened ??= openManagedGenerationRecords(libraryDir, ({ jobId }) =>
      findSavedPictures(folders.imagesDir, jobId),
    );
    return opened;
  };
  const underWay = new Map<string, { recall: AbortController; report?: ProviderStatusEvent }>();
  const resumeSlot = limitConcurrency(RESUMED_AT_ONCE);
  const waiting = createWaitingOrders();

  /** The answer of a new job comes with its result; a known job tells how it stands. */
  async function generate(
    type: 'image' | 'video',
    payload: Record<string, unknown>,
  ): Promise<GenerationResult> {
    const job = readJob(type, payload);
    const isKnown = writeBeforeOrder(() => records().find(job.jobId)) !== undefined;
    if (!isKnown) await waiting.awaitTurn(job);
    const isNew = writeBeforeOrder(() => records().begin(job));
    if (!isNew) return answerAgain(records().find(job.jobId)!, job);
    const keepTask = (providerTaskKind: string, providerTaskId: string) =>
      remember(() =>
        records().keepTask(job.jobId, signedInUser() ?? '', { providerTaskId, providerTaskKind }),
      );
    return run(job.jobId, (watch) =>
      type === 'image'
        ? client.generateImage(payload, {
            ...watch,
            orderId: job.jobId,
            onLinks: (links) => keepTask(IMAGE_LINKS, links.join(' ')),
          })
        : client.generateVideo(payload, {
            ...watch,
            onTask: ({ providerTaskId, providerTaskKind }) =>
              keepTask(providerTaskKind, providerTaskId),
          }),
    );
  }

  /** The service's own last word ends a task, or a day without one; until then it is asked for. */
  async function run(
    jobId: string,
    work: (watch: OrderWatch) => Promise<ManagedResult>,
  ): Promise<GenerationResult> {
    const recall = new AbortController();
    const onStatus = (report: ProviderStatusEvent) => underWay.set(jobId, { recall, report });
    underWay.set(jobId, { recall });
    try {
      const result = await work({ recall: recall.signal, onStatus });
      remember(() => records().succeed(jobId, result));
      return result;
    } catch (error) {
      const known = records().find(jobId);
      if (known?.providerTaskId && !hasTaskEnded(error) && ageOf(known) < LONGEST_TASK_MS) {
        console.warn('[Generation] A managed task is asked for again:', messageOf(error));
        setTimeout(() => remember(resumeTasks), ASK_AGAIN_MS).unref();
        return describeGenerations([known]) as GenerationResult;
      }
      remember(() => records().fail(jobId, failureOf(error)));
      throw error;
    } finally {
      underWay.delete(jobId);
    }
  }

  /** Goes on with the signed-in user's tasks that an earlier run of the application left. */
  function resumeTasks() {
    const user = signedInUser();
    if (user === undefined) return;
    for (const generation of records().openTasksOf(user)) {
      const { jobId } = generation;
      if (underWay.has(jobId)) continue;
      underWay.set(jobId, { recall: new AbortController() });
      resumeSlot(() => run(jobId, (watch) => resume(generation, watch))).catch((error) => {
        console.error('[Generation] A resumed generation failed:', messageOf(error));
      });
    }
  }

  function resume(
    { type, model, prompt, providerTaskId }: ManagedGeneration,
    { onStatus }: OrderWatch,
  ) {
    const task = providerTaskId!;
    return type === 'image'
      ? client.resumeImage({ imageModel: model, prompt, links: task.split(' ') }, { onStatus })
      : client.resumeVideo({ videoModel: model, prompt, providerTaskId: task }, { onStatus });
  }

  /** Only the account that ordered a clip can fetch it: nobody else should wait for it. */
  function asSeenBy(user: string | undefined, generation: ManagedGeneration): ManagedGeneration {
    const { status, userId, jobId } = generation;
    const isForeign = status === 'running' && userId && userId !== user && !underWay.has(jobId);
    return user && isForeign
      ? { ...generation, status: 'failed', failure: OTHER_ACCOUNT }
      : { report: underWay.get(jobId)?.report, ...generation };
  }

  const ofNode = (nodeId: string, workflowId?: string) => [
    ...waiting.ofNode(nodeId, workflowId),
    ...records().ofNode(nodeId, workflowId),
  ];

  onManagedCredentials(() => remember(resumeTasks));

  return {
    generate,
    /** Keeps an order from going out; what the service has comes into the media history. */
    recall(orderId: string) {
      waiting.recall(orderId);
      for (const [jobId, { recall }] of underWay)
        if (belongsToOrder(jobId, orderId)) recall.abort();
    },
    /** How many are under way that nobody could go on with after a restart. */
    countWithoutTask: () =>
      [...underWay.keys()].filter((jobId) => !records().find(jobId)?.providerTaskId).length,
    /** Of the given order, else of the node's latest one. */
    status({ nodeId, workflowId, jobId }: ValidPayload<'generation-status'>) {
      const user = signedInUser();
      // A copied project waits for an order that the original has placed.
      const generations = jobId
        ? ofNode(nodeId).filter((one) => belongsToOrder(one.jobId, jobId))
        : ofNode(nodeId, workflowId);
      return managedGenerationStatus(generations.map((one) => asSeenBy(user, one)));
    },
  };
}

/** Clips can be larger than any text or buffer. */
async function receiveFile(folder: string, body: ReadableStream<Uint8Array>) {
  const path = join(folder, UNFINISHED + randomUUID());
  try {
    await writeFile(path, body);
    return path;
  } catch (error) {
    await rm(path, { force: true });
    if (!(error as NodeJS.ErrnoException).syscall) throw error;
    throw Object.assign(notWritten(error), { retryAfterMs: FULL_DISK_PAUSE_MS });
  }
}

function readJob(type: 'image' | 'video', payload: Record<string, unknown>): NewGeneration {
  const text = (name: string) => {
    const value = payload[name];
    return typeof value === 'string' ? value.trim() : '';
  };
  return {
    jobId: text('jobId') || randomUUID(),
    runId: text('runId'),
    workflowId: text('workflowId'),
    nodeId: text('nodeId'),
    type,
    model: text(`${type}Model`),
    prompt: text('prompt'),
  };
}

function answerAgain(known: ManagedGeneration, asked: NewGeneration) {
  const isSame = (['workflowId', 'nodeId', 'type', 'model'] as const).every(
    (field) => known[field] === asked[field],
  );
  if (!isSame) {
    throw new Failure('Generation job ID is already bound to a different request.', {
      statusCode: 409,
    });
  }
  if (!known.failure) return describeGenerations([known]) as GenerationResult;
  const { message, ...fields } = known.failure;
  throw new Failure(message, fields);
}

function failureOf(error: unknown) {
  const { message, code, statusCode, details } = normalizeIpcError('managed-generation', error);
  return { message, code, statusCode, retryAfterMs: details.retryAfterMs };
}

function signedInUser() {
  try {
    return getManagedProviderCredential('media').userId;
  } catch {
    return undefined;
  }
}

/** A paid result is worth more than its record: a full disk must not take it from the user. */
function remember(write: () => void) {
  try {
    write();
  } catch (error) {
    console.error('[Generation] The record of managed generations failed:', messageOf(error));
  }
}
