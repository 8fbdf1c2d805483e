import { randomUUID } from 'node:crypto';
import { rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Failure, messageOf } from '../../shared/failure.ts';
import type { GenerationResult } from '../../shared/generation-answers.ts';
import type { ValidPayload } from '../../shared/ipc-contracts.ts';
import {
  type ManagedGeneration,
  managedGenerationStatus,
  type NewGeneration,
} from '../../shared/managed-generations.ts';
import {
  ASK_AGAIN_MS,
  answerKnownJob,
  createGenerationRuns,
  remember,
} from '../../shared/managed-media/generation-runs.ts';
import {
  createMorlavexManagedMediaClient,
  type ManagedMediaOptions,
} from '../../shared/managed-media/morlavex-managed-media.ts';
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
import { prepareVideoInput } from '../services/providers/prepare-video-input.ts';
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

/** The whole clip has to come again. */
const FULL_DISK_PAUSE_MS = 60_000;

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
    prepareVideoInput,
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
  const runs = createGenerationRuns({
    client,
    records: {
      find: (jobId) => records().find(jobId),
      keepTask: (jobId, task) => records().keepTask(jobId, signedInUser() ?? '', task),
      keepWaits: (jobId, waits) => records().keepWaits(jobId, waits),
      succeed: (jobId, result) => records().succeed(jobId, result),
      fail: (jobId, failure) => records().fail(jobId, failure),
    },
    describeFailure,
    resumeLater: () => setTimeout(() => remember(resumeTasks), ASK_AGAIN_MS).unref(),
  });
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
    return runs.order(type, job.jobId, payload);
  }

  /** Goes on with the signed-in user's tasks that an earlier run of the application left. */
  function resumeTasks() {
    const user = signedInUser();
    if (user === undefined) return;
    for (const generation of records().openTasksOf(user)) {
      const { jobId } = generation;
      if (runs.isRunning(jobId)) continue;
      runs.reserve(jobId);
      resumeSlot(() => runs.resume(generation)).catch((error) => {
        console.error('[Generation] A resumed generation failed:', messageOf(error));
      });
    }
  }

  /** Only the account that ordered a clip can fetch it: nobody else should wait for it. */
  function asSeenBy(user: string | undefined, generation: ManagedGeneration): ManagedGeneration {
    const { status, userId, jobId } = generation;
    const isForeign = status === 'running' && userId && userId !== user && !runs.isRunning(jobId);
    return user && isForeign
      ? { ...generation, status: 'failed', failure: OTHER_ACCOUNT }
      : { report: runs.reportOf(jobId), ...generation };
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
      runs.recall(orderId);
    },
    /** How many are under way that nobody could go on with after a restart. */
    countWithoutTask: runs.countWithoutTask,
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
  return answerKnownJob(known);
}

function describeFailure(error: unknown) {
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
