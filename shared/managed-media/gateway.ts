import type { Failure } from '../failure.ts';
import type { Fields } from '../fields.ts';
import { gatewayMetadataHeader } from '../gateway-metadata.ts';
import { generationCancelled } from '../services/follow-task.ts';
import { type PaidRequestOptions, paidRequest, type Upload } from '../services/paid-request.ts';
import { withoutTrailingSlashes } from '../without-trailing-slashes.ts';
import { readFields } from './answers.ts';
import type { CredentialSource, ManagedMediaCredential, MediaReceiver } from './options.ts';

interface GatewayRequest {
  path: string;
  modality: 'image' | 'video';
  /** The gateway's name for the model. */
  model?: string;
  /** Objects are sent as JSON. A request without a body is a GET request. */
  body?: object | FormData;
  /** For an order. */
  upload?: Upload;
}

export type Gateway = ReturnType<typeof createGateway>;

/** Sends requests to the gateway for managed models. If it refuses the key, a new one is fetched. */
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

  /**
   * Sends a request, and once more with a new key after status 401, which means that nothing was done.
   */
  async function withCredentialRepair(
    ask: (credential: ManagedMediaCredential) => Promise<Response>,
    cancelSignal?: AbortSignal,
  ) {
    // Fetching a new key can take half a minute, so the person may have cancelled meanwhile.
    const askUnlessCancelled = (credential: ManagedMediaCredential) => {
      if (cancelSignal?.aborted) throw generationCancelled();
      return ask(credential);
    };
    const response = await askUnlessCancelled(await currentCredential());
    if (response.status !== 401) return response;
    await response.body?.cancel();
    return askUnlessCancelled(await repairCredential());
  }

  async function send(credential: ManagedMediaCredential, request: GatewayRequest) {
    const content = request.body && (await encode(request.body));
    return askGateway(`${withoutTrailingSlashes(credential.baseUrl)}${request.path}`, {
      method: content ? 'POST' : 'GET',
      headers: { ...content?.headers, ...requestHeaders(credential, request) },
      body: content?.body,
      upload: request.upload,
    });
  }

  return {
    withCredentialRepair,
    send,
    request: (request: GatewayRequest) =>
      withCredentialRepair((credential) => send(credential, request), request.upload?.cancelSignal),
  };
}

/** The encoded body of a request, with its `Content-Type` header. */
export async function encode(body: object | FormData) {
  if (!(body instanceof FormData)) {
    return { headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(body) };
  }
  // The type of a form contains the boundary between its parts, which only the encoder knows.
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

/** Sends a paid request and returns the fields and headers of its answer. */
export const submit = (
  send: (upload: Upload) => Promise<Response>,
  fallback: (status: number) => string,
  sending?: PaidRequestOptions,
): Promise<{ fields: Fields; headers: Headers }> =>
  paidRequest(
    'the model service',
    async (upload) => {
      const response = await send(upload);
      const fields = await readFields(response, fallback(response.status));
      return { fields, headers: response.headers };
    },
    { isFreeOnError: true, ...sending },
  );
