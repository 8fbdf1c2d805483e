import { Failure, type FailureDetails, messageOf } from '../../../shared/failure.ts';
import type { GenerationResult } from '../../../shared/generation-answers.ts';
import type { Payload } from '../../../shared/ipc-contracts.ts';
import {
  type ManagedFailure,
  type ManagedGeneration,
  managedGenerationStatus,
} from '../../../shared/managed-generations.ts';
import {
  ASK_AGAIN_MS,
  answerKnownJob,
  createGenerationRuns,
  remember,
} from '../../../shared/managed-media/generation-runs.ts';
import { createMorlavexManagedMediaClient } from '../../../shared/managed-media/morlavex-managed-media.ts';
import type { GatewayOrder } from '../../../shared/managed-media/options.ts';
import { pause } from '../../../shared/pause.ts';
import { buildAuthHeaders } from '../../../shared/services/auth-headers.ts';
import { MAY_HAVE_BEEN_CHARGED, type Upload } from '../../../shared/services/paid-request.ts';
import { belongsToOrder } from '../../../shared/variation-jobs.ts';
import { pageSettings } from '../page-settings.ts';
import { timeZone } from '../time-zone.ts';
import { browserAccount } from './account.ts';
import { askBackend } from './ask-backend.ts';
import { generationRecords as records } from './generation-records.ts';
import {
  managedSession,
  mediaCredential,
  onManagedSession,
  requireAvailableModel,
} from './managed-session.ts';
import { isLarge, sendOrder } from './send-order.ts';

const INTERRUPTED = `The page was closed before the model service answered. ${MAY_HAVE_BEEN_CHARGED}`;

async function requireIdToken(purpose: string) {
  const idToken = await browserAccount().idToken();
  if (!idToken) throw new Failure(`Sign in to ${purpose}`, { code: 'AUTH_REQUIRED' });
  return idToken;
}

/** `fetch` with a code for requests that were never sent because the computer is offline. */
async function fetchOutside(url: string, { upload, ...request }: GatewayOrder) {
  const isOffline = !navigator.onLine;
  try {
    return await (upload && isLarge(request)
      ? sendOrder(url, request, upload)
      : fetch(url, request));
  } catch (error) {
    throw isOffline ? new TypeError(messageOf(error), { cause: { code: 'ENETUNREACH' } }) : error;
  }
}

/** Sends a request to the account service, and returns its answer with any status. */
async function askCloud(route: string, body: object, purpose: string, upload?: Upload) {
  const { timezone } = timeZone();
  return fetchOutside(`${pageSettings.cloudBaseUrl}/managed/media/${route}`, {
    method: 'POST',
    headers: buildAuthHeaders(
      await requireIdToken(purpose),
      { 'Content-Type': 'application/json' },
      timezone,
    ),
    body: JSON.stringify(body),
    upload,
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
  createVideo: (body, upload) => askCloud('video/create', body, ORDER, upload),
  getVideoStatus: (taskId) => askCloud('video/status', { taskId }, CHECK),
  getVideoContent: (taskId) => askCloud('video/content', { taskId }, 'download managed video'),
  createInteraction: (body, upload) => askCloud('interactions/create', body, ORDER, upload),
  getInteractionStatus: (interactionId) =>
    askCloud('interactions/status', { interactionId }, CHECK),
  prepareVideoInput: (input) =>
    askBackend('/api/video-inputs', {
      body: input,
      fallback: 'A connected input could not be prepared',
    }),
  saveAsset: ({ type, data, prompt, metadata }) =>
    askBackend(`/api/assets/${type}`, {
      body: { data, prompt, metadata },
      fallback: 'Failed to save managed generation',
    }),
});

/** The generations that run in this page. */
const runs = createGenerationRuns({
  client,
  records: {
    find: records.findAnybodys,
    keepTask: records.change,
    keepWaits: (jobId, waits) => records.change(jobId, { waits }),
    succeed: (jobId, result) => records.change(jobId, { status: 'succeeded', result }),
    fail: markFailed,
  },
  describeFailure(error) {
    const { code, statusCode } = error as FailureDetails;
    return { message: messageOf(error), code, statusCode };
  },
  resumeLater: (generation) => setTimeout(() => resumeOrder(generation), ASK_AGAIN_MS),
});

function markFailed(jobId: string, failure: ManagedFailure) {
  records.change(jobId, { status: 'failed', failure });
}

/**
 * Asks before the page closes while it waits for pictures. A picture comes with the answer to its order,
 * so it would be lost.
 */
window.addEventListener('beforeunload', (event) => {
  if (runs.countUnrecoverable() > 0) event.preventDefault();
});

const LOOK_AGAIN_MS = 500;

export async function finishOrders() {
  while (runs.countUnrecoverable() > 0) await pause(LOOK_AGAIN_MS);
}

onManagedSession(async () => runs.serveAccount(managedSession()?.userId));

/** Generates with a managed model. For a job id that was already sent, it returns the current status. */
export async function generateManaged(
  type: 'image' | 'video',
  request: Payload<'image-generation'> | Payload<'video-generation'>,
): Promise<GenerationResult> {
  const { jobId = crypto.randomUUID(), runId = '', workflowId = '', nodeId = '', prompt } = request;
  const model = 'imageModel' in request ? request.imageModel : (request as Video).videoModel;
  const known = records.find(jobId);
  if (known) return answerKnownOrder(known);
  requireAvailableModel(model);
  records.begin({ jobId, runId, workflowId, nodeId, type, model: model ?? '', prompt });
  return runs.order(type, jobId, request);
}

type Video = Payload<'video-generation'>;

function answerKnownOrder(known: ManagedGeneration) {
  resumeOrder(known);
  return answerKnownJob(records.find(known.jobId) ?? known);
}

/** Continues an order whose page was closed. If that is impossible, marks it as failed. */
function resumeOrder({ jobId }: ManagedGeneration) {
  const left = records.find(jobId);
  if (left?.status !== 'running' || runs.isRunning(jobId)) return;
  if (left.providerTaskId) {
    runs
      .resume(left)
      .catch((error) =>
        console.error('[Generation] A resumed generation failed:', messageOf(error)),
      );
  } else {
    const failure = { message: INTERRUPTED, code: 'GENERATION_INTERRUPTED' };
    remember(() => markFailed(jobId, failure));
  }
}

/** The status of an order, or of the node's latest one. Undefined if no managed model was used. */
export function managedStatus({ nodeId, workflowId, jobId }: Payload<'generation-status'>) {
  const isMeant = (one: ManagedGeneration) =>
    jobId ? belongsToOrder(one.jobId, jobId) : !workflowId || one.workflowId === workflowId;
  for (const one of records.ofNode(nodeId).filter(isMeant)) resumeOrder(one);
  return managedGenerationStatus(
    records
      .ofNode(nodeId)
      .filter(isMeant)
      .map((one) => ({ ...one, report: runs.reportOf(one.jobId) })),
  );
}

/** Cancels an order that wasn't sent yet. The result of a sent one goes into the media history. */
export const cancelManaged = runs.cancelUnsent;

/** Cancels an order if nothing of it is at its service, and returns whether it did. */
export const withdrawManaged = runs.withdraw;
