import type { Failure } from '../../../shared/failure.ts';
import type { Fields } from '../../../shared/fields.ts';
import { gatewayMetadataHeader } from '../../../shared/gateway-metadata.ts';
import { withoutTrailingSlashes } from '../../utils/cloud-base-url.ts';
import { paidRequest } from '../paid-request.ts';
import { readFields } from './answers.ts';
import type { CredentialSource, ManagedMediaCredential } from './options.ts';

interface GatewayRequest {
  path: string;
  modality: 'image' | 'video';
  /** The gateway's own name of the model. */
  model?: string;
  /** An object is sent as JSON; nothing makes it a GET. */
  body?: object | FormData;
}

export type Gateway = ReturnType<typeof createGateway>;

/** The way to the managed model gateway, with a new key in place of one that it refuses. */
export function createGateway({ getCredential, repairCredential }: CredentialSource) {
  async function currentCredential() {
    try {
      return getCredential();
    } catch (error) {
      if ((error as Failure).code !== 'MANAGED_PROVIDER_UNAVAILABLE') throw error;
      return repairCredential();
    }
  }

  /** Status 401 means that nothing was done, so the request may go out once more. */
  async function withCredential(send: (credential: ManagedMediaCredential) => Promise<Response>) {
    const response = await send(await currentCredential());
    if (response.status !== 401) return response;
    await response.body?.cancel();
    return send(await repairCredential());
  }

  return {
    withCredential,
    request: (request: GatewayRequest) =>
      withCredential((credential) => sendToGateway(credential, request)),
  };
}

export function sendToGateway(credential: ManagedMediaCredential, request: GatewayRequest) {
  const { path, body } = request;
  const isForm = body instanceof FormData;
  return fetch(`${withoutTrailingSlashes(credential.baseUrl)}${path}`, {
    method: body ? 'POST' : 'GET',
    headers: {
      // A form brings its own type, with the mark between its parts.
      ...(body && !isForm && { 'Content-Type': 'application/json' }),
      ...requestHeaders(credential, request),
    },
    ...(body && { body: isForm ? body : JSON.stringify(body) }),
  });
}

function requestHeaders(
  { apiKey, userId = '', usageRequestId }: ManagedMediaCredential,
  { modality, model = '' }: GatewayRequest,
) {
  const traceId = String(usageRequestId ?? '').trim();
  return {
    Authorization: `Bearer ${apiKey}`,
    'x-litellm-end-user-id': userId,
    'x-litellm-customer-id': userId,
    'x-litellm-spend-logs-metadata': gatewayMetadataHeader({
      app: 'morlavex',
      feature: 'managed-media',
      modality,
      provider: 'morlavex',
      user_id: userId,
      model_alias: model,
      surface: 'desktop',
      litellm_trace_id: traceId,
    }),
    'x-litellm-tags': `app:morlavex,feature:managed-media,modality:${modality},provider:morlavex`,
    ...(traceId && { 'x-litellm-trace-id': traceId }),
  };
}

/** The answer to a request that costs money. */
export const submit = (
  send: () => Promise<Response>,
  fallback: (status: number) => string,
): Promise<{ fields: Fields; headers: Headers }> =>
  paidRequest('the model service', async () => {
    const response = await send();
    const fields = await readFields(response, fallback(response.status));
    return { fields, headers: response.headers };
  });
