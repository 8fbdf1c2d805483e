import type { Failure } from '../failure.ts';
import type { Fields } from '../fields.ts';
import { gatewayMetadataHeader } from '../gateway-metadata.ts';
import { generationCancelled } from '../services/follow-task.ts';
import { type PaidRequestOptions, paidRequest } from '../services/paid-request.ts';
import { withoutTrailingSlashes } from '../without-trailing-slashes.ts';
import { readFields } from './answers.ts';
import type { CredentialSource, ManagedMediaCredential, MediaReceiver } from './options.ts';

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
export function createGateway({
  getCredential,
  repairCredential,
  askGateway = fetch,
}: CredentialSource & MediaReceiver) {
  async function currentCredential() {
    try {
      return getCredential();
    } catch (error) {
      if ((error as Failure).code !== 'MANAGED_PROVIDER_UNAVAILABLE') throw error;
      return repairCredential();
    }
  }

  /** Status 401 means that nothing was done, so the request may go out once more. */
  async function withCredential(
    ask: (credential: ManagedMediaCredential) => Promise<Response>,
    recall?: AbortSignal,
  ) {
    // A new key may take half a minute.
    const askUnlessRecalled = (credential: ManagedMediaCredential) => {
      if (recall?.aborted) throw generationCancelled();
      return ask(credential);
    };
    const response = await askUnlessRecalled(await currentCredential());
    if (response.status !== 401) return response;
    await response.body?.cancel();
    return askUnlessRecalled(await repairCredential());
  }

  async function send(credential: ManagedMediaCredential, request: GatewayRequest) {
    const content = request.body && (await encode(request.body));
    return askGateway(`${withoutTrailingSlashes(credential.baseUrl)}${request.path}`, {
      method: content ? 'POST' : 'GET',
      headers: { ...content?.headers, ...requestHeaders(credential, request) },
      body: content?.body,
    });
  }

  return {
    withCredential,
    send,
    request: (request: GatewayRequest, recall?: AbortSignal) =>
      withCredential((credential) => send(credential, request), recall),
  };
}

/** The body as it is sent, with the header that tells its type. */
export async function encode(body: object | FormData) {
  if (!(body instanceof FormData)) {
    return { headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(body) };
  }
  // A form brings its own type, with the mark between its parts.
  const form = new Response(body);
  const headers = { 'Content-Type': form.headers.get('content-type')! };
  return { headers, body: await form.arrayBuffer() };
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
  sending?: PaidRequestOptions,
): Promise<{ fields: Fields; headers: Headers }> =>
  paidRequest(
    'the model service',
    async () => {
      const response = await send();
      const fields = await readFields(response, fallback(response.status));
      return { fields, headers: response.headers };
    },
    { isFreeOnError: true, ...sending },
  );
