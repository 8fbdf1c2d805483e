/*
 * Answers the app's calls for generations, media tools and provider keys when it runs in a
 * browser. Orders for images and videos go to the managed generations or to the backend, depending
 * on their model. Later calls about a job carry no such choice, so cancelling and withdrawing turn
 * to the managed side first and reach the backend only if that side doesn't claim the job. The
 * remaining handlers pass their input to one backend route each, with a message for the case that
 * it fails. `satisfies` checks the handlers against `BrowserHandlers` but keeps their own,
 * narrower types.
 */
import type { Payload } from '../../../shared/ipc-contracts.ts';
import { readGenerationStatuses } from '../../../shared/managed-generations.ts';
import { isMorlavexManagedMediaModel } from '../../../shared/morlavex-managed-models.ts';
import { buildAuthHeaders } from '../../../shared/services/auth-headers.ts';
import { askBackend } from './ask-backend.ts';
import type { BrowserHandlers } from './browser-handlers.ts';
import {
  cancelManaged,
  generateManaged,
  managedStatus,
  withdrawManaged,
} from './managed-generations.ts';
import { backendStatuses, orderAtBackend } from './orders.ts';

/**
 * Shared by the handlers for one node and for many, so both look up managed and backend jobs in
 * the same way.
 */
const readStatuses = (nodes: Payload<'generation-statuses'>['nodes']) =>
  readGenerationStatuses(nodes, { managed: managedStatus, backend: backendStatuses });

/** Sends a request with the sign-in token in its headers instead of its body. */
function askAsUser<Answer>(
  path: string,
  { idToken, timezone, ...body }: { idToken?: string; timezone?: string },
  fallback: string,
) {
  // `body` is what remains once `idToken` and `timezone` are taken out, so both travel in the
  // headers alone. The parameter's type names only these two, but at run time `body` still carries
  // the other fields of the question.
  const headers = buildAuthHeaders(idToken, {}, timezone);
  return askBackend<Answer>(path, { body, headers, fallback });
}

/** The handlers for generations, media tools and provider keys. */
export const serviceHandlers = {
  'image-generation': (request) =>
    isMorlavexManagedMediaModel(request.imageModel)
      ? generateManaged('image', request)
      : orderAtBackend('/api/generate-image', request, 'Image generation failed'),
  'video-generation': (request) =>
    isMorlavexManagedMediaModel(request.videoModel)
      ? generateManaged('video', request)
      : orderAtBackend('/api/generate-video', request, 'Video generation failed'),
  async 'generation-status'(node) {
    const [status] = await readStatuses([node]);
    // Relies on getting a status for the one node that was asked about. An empty list would hand
    // undefined to the caller in spite of the `!`.
    return status!;
  },
  'generation-statuses': ({ nodes }) => readStatuses(nodes),
  async 'cancel-generation'(order) {
    // Runs for every order, managed or not, and before the first `await`, so the managed side
    // hears of it without waiting for a status. Its result isn't used: the status read next
    // decides how to go on.
    cancelManaged(order.jobId);
    // Orders for managed models can't be cancelled once they are sent.
    if (await managedStatus(order)) return { success: true, stopped: 0 };
    // Reached only if the managed side has no status for the order, so the job is taken to be one
    // of the backend's.
    return askBackend('/api/cancel-generation', {
      body: order,
      fallback: 'Failed to cancel the generation',
    });
  },
  'withdraw-generation': async (order) =>
    withdrawManaged(order.jobId)
      ? { isWithdrawn: true }
      : askBackend('/api/withdraw-generation', {
          body: order,
          fallback: 'Failed to cancel the generation',
        }),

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
