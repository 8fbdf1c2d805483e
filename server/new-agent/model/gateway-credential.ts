/*
 * Finds the key and address of the gateway for one model and describes each call in metadata and
 * headers. The normalized model name decides the key's scope. The lookup tries the held key, then
 * a repair with the run's token, then a local gateway where that is allowed. The status functions
 * read the same sources but request no new key, so asking for the status doesn't start a repair.
 */
import type { ManagedScope } from '../../../shared/account-session.ts';
import type { AgentModelStatus } from '../../../shared/agent/run.ts';
import { Failure } from '../../../shared/failure.ts';
import { textOf } from '../../../shared/fields.ts';
import {
  allowlistedGatewayMetadata,
  gatewayMetadataHeader,
} from '../../../shared/gateway-metadata.ts';
import type { ManagedCredential } from '../../services/providers/managed-account/account-keys.ts';
import {
  getManagedProviderCredential,
  hasSignedOut,
  isOfAnotherAccount,
  repairManagedProviderCredentials,
} from '../../services/providers/managed-provider-credentials.ts';
import { mayUseLocalGateway, resolveNewAgentRuntimeConfig } from './local-gateway.ts';
import {
  keyScopeOf,
  type ManagedModelOptions,
  modelNameOf,
  normalizeManagedModelName,
  normalizeNewAgentModelOptions,
} from './model-options.ts';

const LONGEST_INTENT = 64;

/** The address and key of the gateway for one model, with the metadata for each request. */
export interface GatewayCredential {
  /**
   * The key at the start of the run. `createGatewayRequest` prefers a newer held key of the same
   * user and uses this one when none is held or the held one belongs to somebody else.
   */
  apiKey: string;
  baseURL: string;
  modelName: string;
  /**
   * Compared with the user of the held key before each request, to notice that another account has
   * signed in.
   */
  userId: string;
  metadata: ReturnType<typeof allowlistedGatewayMetadata>;
  headers: Record<string, string>;
}

export async function resolveManagedAgentCredential(
  options: ManagedModelOptions = {},
): Promise<GatewayCredential> {
  // Must come before the key lookup, since the scope depends on the final name.
  const modelName = normalizeManagedModelName(modelNameOf(options), options);
  const { apiKey, baseURL, userId } = await findAccess(keyScopeOf(modelName), options);
  return { apiKey, baseURL, modelName, userId, ...describeCall(modelName, userId, options) };
}

async function findAccess(scope: ManagedScope, options: ManagedModelOptions) {
  try {
    // The `await` inside the `try` is needed so that a rejected repair also reaches the fallback
    // below.
    return accessOf(await findManagedCredential(scope, options), options);
  } catch (error) {
    const { apiKey, baseURL } = resolveNewAgentRuntimeConfig(options);
    // Without a local key, or where a local gateway isn't allowed, the caller gets the original
    // error, which tells why the managed key is missing.
    if (!apiKey || !mayUseLocalGateway()) throw error;
    return { apiKey, baseURL, userId: options.userId || 'local-user' };
  }
}

async function findManagedCredential(scope: ManagedScope, options: ManagedModelOptions) {
  // A run goes on after its person has signed out, and the next one must not pay for it.
  if (isOfAnotherAccount(options.idToken)) {
    throw new Failure('Another account has signed in, so this run has ended.', {
      code: 'REAUTHENTICATION_REQUIRED',
    });
  }
  try {
    // Throws when no key is held for this scope, which leads to the repair below.
    return getManagedProviderCredential(scope);
  } catch (error) {
    // Don't request a new key after a sign-out. The run's old token would still allow it.
    if (!options.idToken || hasSignedOut()) throw error;
    return repairCredential(scope, options);
  }
}

export const repairCredential = (scope: ManagedScope, { idToken, timezone }: ManagedModelOptions) =>
  repairManagedProviderCredentials({ scope, idToken, timezone });

/**
 * Both the run's credential and the held key pass through here with the same options, so a missing
 * user id gets the same substitute on both sides and their comparison still holds.
 */
export const accessOf = (
  { apiKey, baseUrl, userId }: ManagedCredential,
  options: ManagedModelOptions,
) => ({ apiKey, baseURL: baseUrl, userId: userId || options.userId || 'local-user' });

function describeCall(modelName: string, userId: string, options: ManagedModelOptions) {
  const { captureAgentData, chatId, generationId } = options;
  const feature = captureAgentData ? 'new-agent' : 'managed-chat';
  // With neither id this is empty, and the spread below then adds no trace header.
  const traceId = generationId || chatId || '';
  const { APP_WEBSITE_BASE_URL } = process.env;
  // The same fields go out twice, as the metadata object and as the spend-logs header. A change
  // here affects both.
  const fields = {
    feature,
    user_id: userId,
    chat_id: chatId,
    generation_id: generationId,
    message_order: options.userMessageOrder,
    model_alias: modelName,
    usage_request_id: options.usageRequestId || generationId,
    surface: 'agent',
    intent: (textOf(options.intent) || textOf(options.turnIntent)).slice(0, LONGEST_INTENT),
    litellm_trace_id: traceId,
  };
  return {
    metadata: allowlistedGatewayMetadata(fields),
    headers: {
      ...(APP_WEBSITE_BASE_URL && { 'HTTP-Referer': APP_WEBSITE_BASE_URL }),
      'X-Title': 'Morlavex',
      'x-litellm-end-user-id': userId,
      'x-litellm-customer-id': userId,
      'x-litellm-spend-logs-metadata': gatewayMetadataHeader(fields),
      'x-litellm-tags': `app:morlavex,feature:${feature}`,
      ...(traceId && { 'x-litellm-trace-id': traceId }),
      ...(captureAgentData && { 'LiteLLM-Disable-Message-Redaction': 'true' }),
    },
  };
}

/** The model that the assistant would use with these options, and whether there is a key for it. */
export function getNewAgentModelStatusForOptions(
  options: ManagedModelOptions = {},
): AgentModelStatus {
  // The held key and address come last and so replace the local ones. `held` returns no model
  // name, so the normalized one stays.
  const { apiKey, baseURL, modelName } = { ...resolveNewAgentRuntimeConfig(options), ...held() };
  return {
    provider: 'litellm',
    modelName,
    baseURL,
    apiKeyConfigured: Boolean(apiKey),
    ...normalizeNewAgentModelOptions(options),
  };
}

function held() {
  try {
    const { apiKey, baseUrl } = getManagedProviderCredential('chat');
    return { apiKey, baseURL: baseUrl };
  } catch {
    // An empty object overrides nothing, so the status shows the local settings.
    return {};
  }
}

export const getNewAgentModelStatus = () => getNewAgentModelStatusForOptions();
