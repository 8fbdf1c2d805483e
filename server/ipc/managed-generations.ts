import { randomUUID } from 'node:crypto';
import { Failure, messageOf } from '../../shared/failure.ts';
import { textOf } from '../../shared/fields.ts';
import type { GenerationResult } from '../../shared/generation-answers.ts';
import type { ValidPayload } from '../../shared/ipc-contracts.ts';
import { limitConcurrency } from '../../shared/limit-concurrency.ts';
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
import { isOwnTrouble, writeResult } from '../services/providers/fetch-result.ts';
import {
  getManagedProviderCredential,
  onManagedCredentials,
  repairManagedProviderCredentials,
} from '../services/providers/managed-provider-credentials.ts';
import { prepareVideoInput } from '../services/providers/prepare-video-input.ts';
import { joinLivingProcesses } from '../utils/living-processes.ts';
import { normalizeIpcError } from './ipc-errors.ts';
import { createLibraryMediaReader } from './library-media-reader.ts';
import {
  type ManagedGenerationRecords,
  openManagedGenerationRecords,
} from './managed-generation-records.ts';
import { managedMediaReceiver, managedMediaRelay } from './managed-media-relay.ts';
import { findSavedPictures } from './saved-pictures.ts';
import { createWaitingOrders } from './waiting-orders.ts';

/** How many tasks are continued at the same time, because each can download a whole clip. */
const RESUMED_AT_ONCE = 4;

/** The pause before a download is repeated because the disk was full. It starts from the beginning. */
const FULL_DISK_PAUSE_MS = 60_000;

const OTHER_ACCOUNT = {
  message: 'Another account ordered this. Sign in with that account to fetch the result.',
};

export type ManagedGenerations = ReturnType<typeof createManagedGenerations>;

/**
 * Runs generations with managed models and records them on disk. After a crash they continue, so a job
 * is sent only once and its result still reaches the library.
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
    opened ??= openManagedGenerationRecords(
      libraryDir,
      ({ jobId }) => findSavedPictures(folders.imagesDir, jobId),
      joinLivingProcesses(libraryDir),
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

  /** Runs a new job and returns its result. For a job that is already known, it returns the status. */
  async function generate(
    type: 'image' | 'video',
    payload: Record<string, unknown>,
  ): Promise<GenerationResult> {
    const job = readJob(type, payload);
    const isKnown = writeBeforeOrder(() => records().find(job.jobId)) !== undefined;
    if (!isKnown) await waiting.awaitTurn(job);
    const isNew = writeBeforeOrder(() => records().begin(job));
    if (!isNew) return answerKnownOrder(records().find(job.jobId)!, job);
    return runs.order(type, job.jobId, payload);
  }

  /** Continues the account's unfinished tasks that no other process on this library works on. */
  function resumeTasks() {
    const user = signedInUser();
    if (user === undefined) return;
    for (const generation of records().openTasksOf(user)) {
      const { jobId } = generation;
      let isOurs = true;
      remember(() => {
        isOurs = records().claim(generation);
      });
      if (!isOurs || runs.isRunning(jobId)) continue;
      runs.reserve(jobId);
      resumeSlot(() => runs.resume(generation)).catch((error) => {
        console.error('[Generation] A resumed generation failed:', messageOf(error));
      });
    }
  }

  /** Takes over what another application on the same library was making for the node when it ended. */
  function takeOverLeft(nodeId: string) {
    const { hasLeft, endInterrupted } = records();
    if (!hasLeft(nodeId)) return;
    remember(endInterrupted);
    remember(resumeTasks);
  }

  /** The generation as this account sees it. Only the account that ordered a clip can fetch it. */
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

  onManagedCredentials(() => {
    runs.serveAccount(signedInUser());
    remember(resumeTasks);
  });

  return {
    generate,
    /** Cancels an order if nothing of it is at its service, and returns whether it did. */
    withdraw: (orderId: string) => waiting.cancelUnsent(orderId) || runs.withdraw(orderId),
    /** Cancels an order that wasn't sent yet. The result of a sent one goes into the media history. */
    cancelUnsent(orderId: string) {
      waiting.cancelUnsent(orderId);
      runs.cancelUnsent(orderId);
    },
    /** The number of running generations that would be lost if this process ended. */
    countUnrecoverable: runs.countUnrecoverable,
    /** The status of an order, or of the node's latest one. */
    status({ nodeId, workflowId, jobId }: ValidPayload<'generation-status'>) {
      const user = signedInUser();
      takeOverLeft(nodeId);
      // Without the project id, because a copy of a project also waits for the orders of the original.
      const generations = jobId
        ? ofNode(nodeId).filter((one) => belongsToOrder(one.jobId, jobId))
        : ofNode(nodeId, workflowId);
      return managedGenerationStatus(generations.map((one) => asSeenBy(user, one)));
    },
  };
}

/** Writes a clip to a temporary file while it downloads, because it can be too large for the memory. */
const receiveFile = (folder: string, body: ReadableStream<Uint8Array>) =>
  writeResult(folder, body).catch((error) => {
    throw isOwnTrouble(error) ? Object.assign(error, { retryAfterMs: FULL_DISK_PAUSE_MS }) : error;
  });

function readJob(type: 'image' | 'video', payload: Record<string, unknown>): NewGeneration {
  const text = (name: string) => textOf(payload[name]);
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

function answerKnownOrder(known: ManagedGeneration, asked: NewGeneration) {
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
