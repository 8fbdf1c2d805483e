import { randomUUID } from 'node:crypto';
import { Failure, messageOf } from '../../shared/failure.ts';
import type { GenerationAnswer } from '../../shared/generation-answers.ts';
import {
  getManagedProviderCredential,
  onManagedCredentials,
  repairManagedProviderCredentials,
} from '../services/managed-provider-credentials.ts';
import { saveAssetHistoryItem } from '../services/media-history.ts';
import {
  createMorlavexManagedMediaClient,
  type ManagedMediaOptions,
} from '../services/morlavex-managed-media.ts';
import { mediaFoldersOf } from '../utils/library-dir.ts';
import { createSlots } from '../utils/slots.ts';
import { normalizeIpcError } from './ipc-errors.ts';
import { createLibraryMediaReader } from './library-media-reader.ts';
import {
  type ManagedGeneration,
  type ManagedGenerationRecords,
  type ManagedResult,
  type NewGeneration,
  openManagedGenerationRecords,
} from './managed-generation-records.ts';
import { describeGenerations, managedGenerationStatus } from './managed-generation-status.ts';
import { managedMediaRelay } from './managed-media-relay.ts';

/** Each finished clip stands in memory until it is saved. */
const RESUMED_AT_ONCE = 4;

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
  const client = createMorlavexManagedMediaClient({
    ...managedMediaRelay,
    ...pollOptions,
    getCredential: () => getManagedProviderCredential('media'),
    repairCredential: () => repairManagedProviderCredentials({ scope: 'media' }),
    readLibraryAsset: createLibraryMediaReader(libraryDir),
    saveAsset: (asset) =>
      saveAssetHistoryItem({
        ...{ ...mediaFoldersOf(libraryDir), ...asset, isPaid: true },
        taskId: asset.metadata.providerTaskId,
      }),
  });

  let opened: ManagedGenerationRecords | undefined;
  const records = () => {
    opened ??= openManagedGenerationRecords(libraryDir);
    return opened;
  };
  const underWay = new Set<string>();
  const resumeSlot = createSlots(RESUMED_AT_ONCE);

  /** The answer of a new job comes with its result; a known job tells how it stands. */
  async function generate(
    type: 'image' | 'video',
    payload: Record<string, unknown>,
  ): Promise<GenerationAnswer> {
    const job = readJob(type, payload);
    if (!records().begin(job)) return answerAgain(records().find(job.jobId)!, job);
    const keepTask = (providerTaskKind: string, providerTaskId: string) =>
      remember(() =>
        records().keepTask(job.jobId, signedInUser() ?? '', { providerTaskId, providerTaskKind }),
      );
    return run(job.jobId, () =>
      type === 'image'
        ? client.generateImage(payload, (links) => keepTask(IMAGE_LINKS, links.join(' ')))
        : client.generateVideo(payload, ({ providerTaskId, providerTaskKind }) =>
            keepTask(providerTaskKind, providerTaskId),
          ),
    );
  }

  async function run(jobId: string, work: () => Promise<ManagedResult>) {
    underWay.add(jobId);
    try {
      const result = await work();
      remember(() => records().succeed(jobId, result));
      return result;
    } catch (error) {
      const isOver = (error as Failure).taskEnded === true;
      remember(() => records().fail(jobId, failureOf(error), { mayStillFinish: !isOver }));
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
      underWay.add(jobId);
      resumeSlot(() => run(jobId, () => resume(generation))).catch((error) => {
        console.error('[Generation] A resumed generation failed:', messageOf(error));
      });
    }
  }

  function resume({ type, model, prompt, providerTaskId }: ManagedGeneration) {
    const task = providerTaskId!;
    return type === 'image'
      ? client.resumeImage({ imageModel: model, prompt, links: task.split(' ') })
      : client.resumeVideo({ videoModel: model, prompt, providerTaskId: task });
  }

  /** Only the account that ordered a clip can fetch it: nobody else should wait for it. */
  function asSeenBy(user: string | undefined, generation: ManagedGeneration): ManagedGeneration {
    const { status, userId, jobId } = generation;
    const isForeign = status === 'running' && userId && userId !== user && !underWay.has(jobId);
    return user && isForeign
      ? { ...generation, status: 'failed', failure: OTHER_ACCOUNT }
      : generation;
  }

  onManagedCredentials(() => remember(resumeTasks));

  return {
    generate,
    status({ nodeId, workflowId }: { nodeId: string; workflowId?: string }) {
      const user = signedInUser();
      const generations = records().ofNode(nodeId, workflowId);
      return managedGenerationStatus(generations.map((one) => asSeenBy(user, one)));
    },
  };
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
  if (!known.failure) return describeGenerations([known]) as GenerationAnswer;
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
