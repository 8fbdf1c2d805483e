import type { Fields } from '../../../shared/fields.ts';
import { pause } from '../../../shared/pause.ts';
import { boundedBody } from '../../../shared/services/bounded-body.ts';
import { wasUnreachable } from '../../../shared/services/paid-request.ts';
import {
  getManagedProviderCredential,
  hasSignedOut,
} from '../../services/providers/managed-provider-credentials.ts';
import { bodyInPieces } from '../../utils/body-in-pieces.ts';
import type { ModelRequest } from '../model-parts.ts';
import { accessOf, type GatewayCredential, repairCredential } from './gateway-credential.ts';
import { keyScopeOf, type ManagedModelOptions } from './model-options.ts';
import { normalizeManagedChatRequestBody } from './request-body.ts';

type Sending = Pick<ModelRequest, 'headers' | 'signal' | 'onSending'>;

export type AskGateway = (body: Fields, sending?: Sending) => Promise<Response>;

/** Long enough for a computer to change to another network. */
const PAUSE_BEFORE_RETRY_MS = 2000;

/**
 * Sends chat completions with the account's latest key. A request is repeated only when it can't
 * have cost anything: with a new key after the gateway has refused the old one, or after a pause
 * when the gateway could not be reached.
 */
export function createGatewayRequest(
  credential: GatewayCredential,
  options: ManagedModelOptions,
  mayRepair = true,
): AskGateway {
  const scope = keyScopeOf(credential.modelName);

  /** The latest key; undefined while a new one is being requested. */
  function heldAccess() {
    try {
      return accessOf(getManagedProviderCredential(scope), options);
    } catch {
      return undefined;
    }
  }

  return async (body, { headers = {}, signal, onSending } = {}) => {
    const adjusted = normalizeManagedChatRequestBody(body, options);
    const text = JSON.stringify(adjusted, wholeLetters);
    const send = async ({ apiKey, baseURL }: Pick<GatewayCredential, 'apiKey' | 'baseURL'>) => {
      const post = () => {
        const { length, ...upload } = bodyInPieces(text, () => onSending?.());
        const given = { ...credential.headers, ...headers, 'Content-Length': String(length) };
        return fetch(`${baseURL}/chat/completions`, {
          method: 'POST',
          headers: headersOf(given, apiKey),
          signal,
          // Redirects are refused, since the key must only be sent to the gateway.
          redirect: 'manual',
          ...upload,
        }).then((response) => (response.ok && body.stream ? response : boundWhole(response)));
      };
      try {
        return await post();
      } catch (error) {
        if (!wasUnreachable(error)) throw error;
        await pause(PAUSE_BEFORE_RETRY_MS, signal);
        return post();
      }
    };

    const held = heldAccess();
    // If another account has signed in meanwhile, it must not pay for this run.
    const isForeign = held !== undefined && held.userId !== credential.userId;
    const response = await send(held && !isForeign ? held : credential);
    const isOver = isForeign || hasSignedOut();
    if (!mayRepair || isOver || !(await shouldRepairManagedCredential(response))) return response;
    await response.body?.cancel();
    const repaired = accessOf(await repairCredential(scope, options), options);
    signal?.throwIfAborted();
    return send(repaired);
  };
}

const LARGEST_WHOLE_ANSWER = 16 * 1024 ** 2;

/** Limits the size of an answer that isn't streamed, since it is kept in memory. */
const boundWhole = (response: Response) =>
  response.body
    ? new Response(boundedBody(response.body, LARGEST_WHOLE_ANSWER), response)
    : response;

/**
 * Replaces half characters, which remain where a text was cut inside an emoji. Services refuse
 * requests with them.
 */
const wholeLetters = (_key: string, value: unknown) =>
  typeof value === 'string' ? value.toWellFormed() : value;

function headersOf(given: Record<string, string>, apiKey: string) {
  const headers = new Headers({ 'Content-Type': 'application/json' });
  // Remove other characters than ASCII, since `fetch` refuses them in headers.
  for (const [name, value] of Object.entries(given)) {
    headers.set(name, value.replace(/[^ -~]/g, ''));
  }
  headers.set('Authorization', `Bearer ${apiKey}`);
  return headers;
}

/** Whether the gateway refused the key itself, and not the request. */
async function shouldRepairManagedCredential(response: Response) {
  if (response.status !== 403) return response.status === 401;
  const reason = await response.clone().text();
  return (
    reason.includes('key_model_access_denied') ||
    /key not allowed to access model|not available for this account/i.test(reason)
  );
}
