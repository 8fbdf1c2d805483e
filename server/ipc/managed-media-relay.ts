import type { ManagedScope } from '../../shared/account-session.ts';
import type { GatewayOrder } from '../../shared/managed-media/options.ts';
import { buildAuthHeaders } from '../../shared/services/auth-headers.ts';
import type { Upload } from '../../shared/services/provider-status.ts';
import {
  awaitManagedSignIn,
  getManagedProviderCredential,
} from '../services/providers/managed-provider-credentials.ts';
import { fetchFromService } from '../utils/public-fetch.ts';

/**
 * Sends requests for managed videos through the account service, as the signed-in account. Each function
 * returns the response with any status.
 */
export const managedMediaRelay = {
  createVideo: (body: object, upload?: Upload) => post('/managed/media/video/create', body, upload),
  getVideoStatus: (taskId: string) => post('/managed/media/video/status', { taskId }),
  getVideoContent: (taskId: string) => post('/managed/media/video/content', { taskId }),
  createInteraction: (body: object, upload?: Upload) =>
    post('/managed/media/interactions/create', body, upload),
  getInteractionStatus: (interactionId: string) =>
    post('/managed/media/interactions/status', { interactionId }),
};

async function post(route: string, body: object, upload?: Upload) {
  const { idToken, backendBaseUrl, timezone } = await awaitManagedSignIn();
  const request = {
    method: 'POST',
    headers: buildAuthHeaders(idToken, { 'Content-Type': 'application/json' }, timezone),
    body: JSON.stringify(body),
    upload,
  };
  return askService(backendBaseUrl, `${backendBaseUrl}${route}`, request);
}

/** Sends requests to the gateway, and fetches files from it or from public addresses. */
export const managedMediaReceiver = (scope: ManagedScope) => ({
  askGateway: (url: string, request: GatewayOrder) => askService(url, url, request),
  fetchLink: async (url: string) => askService(getManagedProviderCredential(scope).baseUrl, url),
});

const askService = async (service: string, url: string, request?: GatewayOrder) =>
  (await fetchFromService(service, url, request as object)) as unknown as Response;
