/*
 * Builds the video and interaction routes from one `relay` function, which takes a mapping from
 * the request body to a gateway path and optional body. A mapping with a body becomes a POST, one
 * without becomes a GET, so status requests arrive as POST and leave as GET.
 */
import { Answer, type Area, type Call, type Fields, Refusal } from '../http/call.ts';

const RELAYED_HEADERS = ['content-type', 'retry-after', 'x-litellm-model-id'];

const noAnswer = (): never => {
  throw new Refusal(502, 'The model gateway did not answer');
};

/** Forwards video requests to the gateway with the account's key, which the caller never sees. */
export function mediaRelay(gatewayUrl: string, keyFor: (call: Call) => string): Area {
  const relay =
    (toTarget: (body: Fields) => { path: string; body?: Fields }) => async (call: Call) => {
      // Comes first, so a caller for whom `keyFor` throws causes no gateway request.
      const key = keyFor(call);
      const { path, body } = toTarget(await call.json());
      // `fetch` rejects only when no response arrives; the gateway's own error statuses are passed
      // on below.
      const response = await fetch(`${gatewayUrl}${path}`, {
        method: body ? 'POST' : 'GET',
        headers: { Authorization: `Bearer ${key}`, 'Content-Type': 'application/json' },
        ...(body ? { body: JSON.stringify(body) } : {}),
      }).catch(noAnswer);
      const headers: Record<string, string> = {};
      for (const name of RELAYED_HEADERS) {
        const value = response.headers.get(name);
        if (value) headers[name] = value;
      }
      return new Answer(
        new Uint8Array(await response.arrayBuffer().catch(noAnswer)),
        headers,
        response.status,
      );
    };
  // Encoding keeps the id within one path segment: `a/b` becomes `a%2Fb`.
  const video = ({ taskId }: Fields) => `/v1/videos/${encodeURIComponent(String(taskId))}`;
  const interactions = '/v1beta/interactions';

  return {
    routes: {
      'POST /managed/media/video/create': relay((body) => ({ path: '/v1/videos', body })),
      'POST /managed/media/video/status': relay((body) => ({ path: video(body) })),
      'POST /managed/media/video/content': relay((body) => ({ path: `${video(body)}/content` })),
      'POST /managed/media/interactions/create': relay((body) => ({ path: interactions, body })),
      'POST /managed/media/interactions/status': relay(({ interactionId }) => ({
        path: `${interactions}/${encodeURIComponent(String(interactionId))}`,
      })),
    },
  };
}
