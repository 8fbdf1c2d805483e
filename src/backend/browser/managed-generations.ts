import { Failure, type FailureDetails, messageOf } from '../../../shared/failure.ts';
import type { GenerationResult } from '../../../shared/generation-answers.ts';
import type { Payload } from '../../../shared/ipc-contracts.ts';
import {
  describeGenerations,
  type ManagedGeneration,
  type ManagedResult,
  managedGenerationStatus,
} from '../../../shared/managed-generations.ts';
import { createMorlavexManagedMediaClient } from '../../../shared/managed-media/morlavex-managed-media.ts';
import { buildAuthHeaders } from '../../../shared/services/auth-headers.ts';
import { belongsToOrder } from '../../../shared/variation-jobs.ts';
import { pageSettings } from '../page-settings.ts';
import { timeZone } from '../time-zone.ts';
import { browserAccount } from './account.ts';
import { askBackend } from './ask-backend.ts';
import { generationRecords as records } from './generation-records.ts';
import { mediaCredential, refuseForeignModel } from './managed-session.ts';

const IMAGE_LINKS = 'image-links';
const ASK_AGAIN_MS = 30_000;
/** No service works on a task any longer. */
const LONGEST_TASK_MS = 24 * 60 * 60_000;
const INTERRUPTED =
  'The page was closed before the model service answered. This run may have been charged without a result, so look at your usage there before you run it again.';

async function requireIdToken(purpose: string) {
  const idToken = await browserAccount().idToken();
  if (!idToken) throw new Failure(`Sign in to ${purpose}`, { code: 'AUTH_REQUIRED' });
  return idToken;
}

/** A browser doesn't tell why a request failed; without a network it has never left. */
async function fetchOutside(url: string, request: RequestInit) {
  const isOffline = !navigator.onLine;
  try {
    return await fetch(url, request);
  } catch (error) {
    throw isOffline ? new TypeError(messageOf(error), { cause: { code: 'ENETUNREACH' } }) : error;
  }
}

/** The account service's answer as it comes, whatever its status. */
async function askCloud(route: string, body: object, purpose: string) {
  const { timezone } = timeZone();
  return fetchOutside(`${pageSettings.cloudBaseUrl}/managed/media/${route}`, {
    method: 'POST',
    headers: buildAuthHeaders(
      await requireIdToken(purpose),
      { 'Content-Type': 'application/json' },
      timezone,
    ),
    body: JSON.stringify(body),
  });
}

const ORDER = 'generate managed video';
const CHECK = 'check managed video status';

const client = createMorlavexManagedMediaClient({
  getCredential: mediaCredential,
  askGateway: fetchOutside,
  async repairCredential() {
    const idToken = await requireIdToken('use Morlavex managed models');
    await browserAccount().ensureManagedProvider(idToken, 'media');
    return mediaCredential();
  },
  createVideo: (body) => askCloud('video/create', body, ORDER),
  getVideoStatus: (taskId) => askCloud('video/status', { taskId }, CHECK),
  getVideoContent: (taskId) => askCloud('video/content', { taskId }, 'download managed video'),
  createInteraction: (body) => askCloud('interactions/create', body, ORDER),
  getInteractionStatus: (interactionId) =>
    askCloud('interactions/status', { interactionId }, CHECK),
  saveAsset: ({ type, data, prompt, metadata }) =>
    askBackend(`/api/assets/${type}`, {
      body: { data, prompt, metadata },
      fallback: 'Failed to save managed generation',
    }),
});

type Watch = NonNullable<Parameters<typeof client.generateVideo>[1]>;

/** What this page works on itself; other pages of the browser may be at work on others. */
const underWay = new Map<
  string,
  { recall: AbortController; report?: ManagedGeneration['report'] }
>();

/** A picture comes with the answer to its order, and would be lost with the page that waits for it. */
window.addEventListener('beforeunload', (event) => {
  const isLosable = (jobId: string) => !records.find(jobId)?.providerTaskId;
  if ([...underWay.keys()].some(isLosable)) event.preventDefault();
});

/** One page at a time works on an order. The browser gives it free when that page goes. */
const lockOf = (jobId: string) => `morlavex.generation:${jobId}`;

/** Sends an order once: a known one answers how it stands. */
export async function generateManaged(
  type: 'image' | 'video',
  request: Payload<'image-generation'> | Payload<'video-generation'>,
): Promise<GenerationResult> {
  const { jobId = crypto.randomUUID(), runId = '', workflowId = '', nodeId = '', prompt } = request;
  const model = 'imageModel' in request ? request.imageModel : (request as Video).videoModel;
  const known = records.find(jobId);
  if (known) return answerAgain(known);
  refuseForeignModel(model);
  records.begin({ jobId, runId, workflowId, nodeId, type, model: model ?? '', prompt });
  const keepTask = (providerTaskKind: string, providerTaskId: string) =>
    records.change(jobId, { providerTaskKind, providerTaskId });
  const order = () =>
    run(jobId, (watch) =>
      type === 'image'
        ? client.generateImage(request, {
            ...watch,
            onLinks: (links) => keepTask(IMAGE_LINKS, links.join(' ')),
          })
        : client.generateVideo(request, {
            ...watch,
            onTask: (task) => keepTask(task.providerTaskKind, task.providerTaskId),
          }),
    );
  // Two tabs with the same queue may come to this order in the same moment.
  return navigator.locks.request(lockOf(jobId), { ifAvailable: true }, (lock) => {
    const begun = records.find(jobId);
    return lock || !begun ? order() : (describeGenerations([begun]) as GenerationResult);
  });
}

type Video = Payload<'video-generation'>;

async function answerAgain(known: ManagedGeneration) {
  await lookAfter(known);
  const { failure, ...now } = records.find(known.jobId) ?? known;
  if (failure) throw new Failure(failure.message, { ...failure });
  return describeGenerations([{ ...now, failure }]) as GenerationResult;
}

async function run(
  jobId: string,
  work: (watch: Watch) => Promise<ManagedResult>,
): Promise<GenerationResult> {
  const recall = new AbortController();
  underWay.set(jobId, { recall });
  try {
    const onStatus: Watch['onStatus'] = (report) => underWay.set(jobId, { recall, report });
    const result = await work({ recall: recall.signal, onStatus });
    remember(jobId, { status: 'succeeded', result });
    return result;
  } catch (error) {
    const known = records.find(jobId);
    const { taskEnded, code, statusCode } = error as FailureDetails;
    if (known?.providerTaskId && !taskEnded && ageOf(known) < LONGEST_TASK_MS) {
      setTimeout(() => lookAfter(known), ASK_AGAIN_MS);
      return describeGenerations([known]) as GenerationResult;
    }
    const failure = { message: messageOf(error), code, statusCode };
    remember(jobId, { status: 'failed', failure });
    throw error;
  } finally {
    underWay.delete(jobId);
  }
}

const ageOf = ({ startedAt }: ManagedGeneration) => Date.now() - Date.parse(startedAt);

/** A result is worth more than its record: a full storage must not take it from the person. */
function remember(jobId: string, change: Partial<ManagedGeneration>) {
  try {
    records.change(jobId, change);
  } catch (error) {
    console.error('[Generation] The record of a managed generation failed:', messageOf(error));
  }
}

/** Goes on with an order whose page has gone, or says that nobody can. */
async function lookAfter({ jobId, status }: ManagedGeneration) {
  if (status !== 'running' || underWay.has(jobId)) return;
  await new Promise<void>((isClear) => {
    navigator.locks
      .request(lockOf(jobId), { ifAvailable: true }, async (lock) => {
        const left = records.find(jobId);
        if (!lock || left?.status !== 'running') return;
        if (!left.providerTaskId) {
          const failure = { message: INTERRUPTED, code: 'GENERATION_INTERRUPTED' };
          return remember(jobId, { status: 'failed', failure });
        }
        const going = run(jobId, (watch) => resume(left, watch));
        isClear();
        await going;
      })
      .catch((error) =>
        console.error('[Generation] A resumed generation failed:', messageOf(error)),
      )
      .finally(isClear);
  });
}

function resume({ type, model, prompt, providerTaskId }: ManagedGeneration, watch: Watch) {
  const task = providerTaskId ?? '';
  return type === 'image'
    ? client.resumeImage({ imageModel: model, prompt, links: task.split(' ') }, watch)
    : client.resumeVideo({ videoModel: model, prompt, providerTaskId: task }, watch);
}

/** Of the given order, else of the node's latest one; nothing where no managed model was asked. */
export async function managedStatus({ nodeId, workflowId, jobId }: Payload<'generation-status'>) {
  const isMeant = (one: ManagedGeneration) =>
    jobId ? belongsToOrder(one.jobId, jobId) : !workflowId || one.workflowId === workflowId;
  await Promise.all(records.ofNode(nodeId).filter(isMeant).map(lookAfter));
  return managedGenerationStatus(
    records
      .ofNode(nodeId)
      .filter(isMeant)
      .map((one) => ({ ...one, report: underWay.get(one.jobId)?.report })),
  );
}

/** Keeps an order from going out. What the service has already comes into the media history. */
export function recallManaged(orderId: string) {
  for (const [jobId, { recall }] of underWay) if (belongsToOrder(jobId, orderId)) recall.abort();
}
