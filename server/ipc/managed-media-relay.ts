import { getManagedProviderPollingContext } from '../services/managed-provider-credentials.ts';
import { buildAuthHeaders } from './auth-backend.ts';

/**
 * The account service's way to the managed videos and interactions, for the signed-in user. Each
 * operation answers the service's response as it came, whatever its status.
 */
export const managedMediaRelay = {
  createVideo: (body: object) => post('/managed/media/video/create', body),
  getVideoStatus: (taskId: string) => post('/managed/media/video/status', { taskId }),
  getVideoContent: (taskId: string) => post('/managed/media/video/content', { taskId }),
  createInteraction: (body: object) => post('/managed/media/interactions/create', body),
  getInteractionStatus: (interactionId: string) =>
    post('/managed/media/interactions/status', { interactionId }),
};

async function post(route: string, body: object) {
  const { idToken, backendBaseUrl, timezone } = getManagedProviderPollingContext();
  return fetch(`${backendBaseUrl}${route}`, {
    method: 'POST',
    headers: buildAuthHeaders(idToken, { 'Content-Type': 'application/json' }, timezone),
    body: JSON.stringify(body),
  });
}
