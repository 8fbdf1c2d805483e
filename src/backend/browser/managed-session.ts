import type { AccountSession, ManagedScope } from '../../../shared/account-session.ts';
import { Failure } from '../../../shared/failure.ts';
import {
  getMorlavexManagedMediaModel,
  MORLAVEX_MANAGED_MEDIA_MODELS,
} from '../../../shared/morlavex-managed-models.ts';
import { createSteps } from '../../../shared/steps.ts';

interface Credential {
  apiKey?: string;
  models?: string[];
}

interface WebManagedSession {
  baseUrl: string;
  userId: string;
  managedModels: string[];
  providerSessions: { [Scope in ManagedScope]?: Credential | null };
}

/** The keys for the managed models. They are kept in memory only, and never stored. */
let held: WebManagedSession | undefined;
const accounts = createSteps();

/** Forgets the keys when the account signs out or changes. */
export function forgetManagedSession() {
  accounts.begin();
  held = undefined;
}

/**
 * To be called before a request to the account service. Returns a function that takes the keys out of
 * the answer and keeps them, unless the account has changed meanwhile.
 */
export function prepareManagedSession() {
  const isSameAccount = accounts.watch();
  return ({ managedProvider, ...session }: AccountSession): AccountSession => {
    if (!managedProvider) return session;
    const { credentials, ...provider } = managedProvider;
    const { status, baseUrl = '', userId = session.user?.id ?? '', managedModels = [] } = provider;
    if (status === 'ready' && credentials && isSameAccount()) {
      const providerSessions = credentials as WebManagedSession['providerSessions'];
      held = { baseUrl, userId, managedModels, providerSessions };
      notifyReady();
    }
    return { ...session, managedProvider: provider };
  };
}

export const managedSession = () => held;

const listeners = new Set<() => Promise<void>>();

function notifyReady() {
  for (const listener of listeners) listener().catch(() => {});
}

/** Calls the listener whenever new keys have arrived, and now if there are some. */
export function onManagedSession(listener: () => Promise<void>) {
  listeners.add(listener);
  if (held) listener().catch(() => {});
}

const mediaGatewayIds = new Set(MORLAVEX_MANAGED_MEDIA_MODELS.map(({ gatewayId }) => gatewayId));

/** Throws if the account can't use the model. */
export function requireAvailableModel(modelId = '') {
  const { providerSessions: { media } = {}, managedModels = [] } = held ?? {};
  const allowed = media?.models?.length ? media.models : managedModels;
  const { gatewayId = '' } = getMorlavexManagedMediaModel(modelId) ?? {};
  if (allowed.length === 0 || allowed.includes(gatewayId)) return;
  throw new Failure(`Model ${modelId} is not available for this account.`, {
    code: 'MANAGED_MODEL_UNAVAILABLE',
    statusCode: 403,
  });
}

/** The key for media requests. The chat key can replace it if the account has media models. */
export function mediaCredential() {
  const {
    providerSessions: { media, chat } = {},
    baseUrl,
    userId,
    managedModels = [],
  } = held ?? {};
  const isChatEnough = managedModels.some((id) => mediaGatewayIds.has(id));
  const apiKey = media?.apiKey || (isChatEnough ? chat?.apiKey : undefined);
  if (apiKey && baseUrl) return { apiKey, baseUrl, userId };
  throw new Failure('Managed model credentials are not ready', {
    code: 'MANAGED_PROVIDER_UNAVAILABLE',
  });
}
