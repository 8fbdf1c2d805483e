import { Failure } from '../../../shared/failure.ts';
import type {
  GenerationResult,
  GenerationStatusResponse,
} from '../../../shared/generation-answers.ts';
import type {
  ImageGenerationRequest,
  VideoGenerationRequest,
} from '../../../shared/generation-requests.ts';
import type { Payload } from '../../../shared/ipc-contracts.ts';
import { newerGenerationStatus } from '../../../shared/managed-generations.ts';
import { isMorlavexManagedMediaModel } from '../../../shared/morlavex-managed-models.ts';
import { pause } from '../../../shared/pause.ts';
import { buildAuthHeaders } from '../../../shared/services/auth-headers.ts';
import { askBackend } from './ask-backend.ts';
import type { BrowserHandlers } from './browser-handlers.ts';
import { cancelManaged, generateManaged, managedStatus } from './managed-generations.ts';

type Request = ImageGenerationRequest | VideoGenerationRequest;

const ASK_AGAIN_MS = 1000;
const QUESTIONS = 15;

/**
 * Sends an order to the backend. If the connection breaks, it asks for the status, because the backend
 * continues the order, even after a restart.
 */
async function generate(path: string, body: Request, fallback: string): Promise<GenerationResult> {
  try {
    return await askBackend(path, { body, fallback });
  } catch (error) {
    const { nodeId, workflowId, jobId } = body;
    if (!wasLost(error) || !nodeId || !jobId) throw error;
    const { status, ...fields } = await waitForStatus({ nodeId, workflowId, jobId });
    if (status === 'success' || status === 'pending') return { status, ...fields };
    if (status === 'error' && fields.errorMessage) throw new Failure(fields.errorMessage);
    throw error;
  }
}

const wasLost = (error: unknown) => (error as Failure).code === 'BACKEND_UNREACHABLE';

async function waitForStatus(order: Payload<'generation-status'>) {
  for (let asked = 1; ; asked += 1) {
    try {
      return await backendStatus(order);
    } catch (cause) {
      if (!wasLost(cause)) throw cause;
      if (asked === QUESTIONS) {
        throw new Failure(
          "The server of this page can't be reached. It may have sent your order already, so look into the history once it is back before you run this again.",
          { cause },
        );
      }
      await pause(ASK_AGAIN_MS);
    }
  }
}

async function statusOf(node: Payload<'generation-status'>) {
  const managed = await managedStatus(node);
  if (!managed) return backendStatus(node);
  if (node.jobId) return managed;
  return backendStatus(node).then(
    (other) => newerGenerationStatus(managed, other),
    () => managed,
  );
}

function backendStatus({ nodeId, workflowId, jobId }: Payload<'generation-status'>) {
  const query = new URLSearchParams({ ...(workflowId && { workflowId }), ...(jobId && { jobId }) });
  return askBackend<GenerationStatusResponse>(
    `/api/generation-status/${encodeURIComponent(nodeId)}?${query}`,
    { fallback: 'Failed to fetch generation status' },
  );
}

/** Sends a request with the sign-in token in its headers instead of its body. */
function askAsUser<Answer>(
  path: string,
  { idToken, timezone, ...body }: { idToken?: string; timezone?: string },
  fallback: string,
) {
  const headers = buildAuthHeaders(idToken, {}, timezone);
  return askBackend<Answer>(path, { body, headers, fallback });
}

/** The handlers for generations, media tools and provider keys. */
export const serviceHandlers = {
  'image-generation': (request) =>
    isMorlavexManagedMediaModel(request.imageModel)
      ? generateManaged('image', request)
      : generate('/api/generate-image', request, 'Image generation failed'),
  'video-generation': (request) =>
    isMorlavexManagedMediaModel(request.videoModel)
      ? generateManaged('video', request)
      : generate('/api/generate-video', request, 'Video generation failed'),
  'generation-status': statusOf,
  'generation-statuses': ({ nodes }) =>
    Promise.all(nodes.map((node) => statusOf(node).catch(() => null))),
  async 'cancel-generation'(order) {
    cancelManaged(order.jobId);
    // Orders for managed models can't be cancelled once they are sent.
    if (await managedStatus(order)) return { success: true, stopped: 0 };
    return askBackend('/api/cancel-generation', {
      body: order,
      fallback: 'Failed to cancel the generation',
    });
  },

  'trim-video': (body) => askBackend('/api/trim-video', { body, fallback: 'Failed to trim video' }),
  'trim-audio': (body) => askBackend('/api/trim-audio', { body, fallback: 'Failed to trim audio' }),
  'freeze-frame': (body) =>
    askBackend('/api/freeze-frame', { body, fallback: 'Failed to create freeze frame' }),

  'analyze-image': (question) =>
    askAsUser('/api/agent/analyze-image', question, 'Failed to analyze image'),
  'improve-prompt': (question) =>
    askAsUser('/api/agent/improve-prompt', question, 'Failed to improve prompt'),
  'describe-image': (body) =>
    askBackend('/api/gemini/describe-image', { body, fallback: 'Failed to describe image' }),
  'optimize-prompt': (body) =>
    askBackend('/api/gemini/optimize-prompt', { body, fallback: 'Failed to optimize prompt' }),

  'validate-keys': (body) =>
    askBackend('/api/keys/validate', { body, fallback: 'Failed to validate API key' }),
  'save-keys': (body) => askBackend('/api/keys/save', { body, fallback: 'Failed to save API key' }),
  'key-status': () => askBackend('/api/keys/status', { fallback: 'Failed to load API key status' }),
  'delete-keys': (body) =>
    askBackend('/api/keys/delete', { body, fallback: 'Failed to delete API key' }),
  'provider-balance': ({ providerId }) =>
    askBackend(`/api/keys/balance/${encodeURIComponent(providerId)}`, {
      fallback: `Failed to fetch ${providerId} balance`,
    }),
  'cookie-browsers': () =>
    askBackend('/api/links/cookie-browsers', { fallback: 'Failed to list cookie browsers' }),
  'set-cookie-browser': (body) =>
    askBackend('/api/links/cookie-browser', { body, fallback: 'Failed to save cookie browser' }),
  'xai-sign-in-start': () =>
    askBackend('/api/xai/oauth/start', { method: 'POST', fallback: 'Failed to start xAI login' }),
  'xai-sign-in-status': () =>
    askBackend('/api/xai/oauth/status', { fallback: 'Failed to load xAI login status' }),
  'xai-mode': (body) =>
    askBackend('/api/xai/oauth/select', { body, fallback: 'Failed to select xAI route' }),
  'xai-disconnect': () =>
    askBackend('/api/xai/oauth/disconnect', {
      method: 'POST',
      fallback: 'Failed to disconnect xAI',
    }),
} satisfies BrowserHandlers;
