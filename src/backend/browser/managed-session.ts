import type { AccountSession, ManagedScope } from '../../../shared/account-session.ts';
import { Failure } from '../../../shared/failure.ts';
import {
  getMorlavexManagedMediaModel,
  MORLAVEX_MANAGED_MEDIA_MODELS,
} from '../../../shared/morlavex-managed-models.ts';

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

/** The keys to the managed models. They are in the page's memory alone, and never written down. */
let held: WebManagedSession | undefined;
let changes = 0;

/** Nobody is signed in any more, or somebody else is about to be. */
export function forgetManagedSession() {
  changes += 1;
  held = undefined;
}

/**
 * For one question to the account service: takes the keys out of its answer, and holds them unless the
 * account has changed meanwhile.
 */
export function expectManagedSession() {
  const asked = changes;
  return ({ managedProvider, ...session }: AccountSession): AccountSession => {
    if (!managedProvider) return session;
    const { credentials, ...provider } = managedProvider;
    const { status, baseUrl = '', userId = session.user?.id ?? '', managedModels = [] } = provider;
    if (status === 'ready' && credentials && asked === changes) {
      const providerSessions = credentials as WebManagedSession['providerSessions'];
      held = { baseUrl, userId, managedModels, providerSessions };
      tellReady();
    }
    return { ...session, managedProvider: provider };
  };
}

export const managedSession = () => held;

let whenReady = async () => {};

const tellReady = () => void whenReady().catch(() => {});

/** For what can be done only once the person's keys are here. */
export function onManagedSession(listener: () => Promise<void>) {
  whenReady = listener;
  if (held) tellReady();
}

const mediaGatewayIds = new Set(MORLAVEX_MANAGED_MEDIA_MODELS.map(({ gatewayId }) => gatewayId));

/** Says so before anything is recorded or ordered. */
export function refuseForeignModel(modelId = '') {
  const { providerSessions: { media } = {}, managedModels = [] } = held ?? {};
  const allowed = media?.models?.length ? media.models : managedModels;
  const { gatewayId = '' } = getMorlavexManagedMediaModel(modelId) ?? {};
  if (allowed.length === 0 || allowed.includes(gatewayId)) return;
  throw new Failure(`Model ${modelId} is not available for this account.`, {
    code: 'MANAGED_MODEL_UNAVAILABLE',
    statusCode: 403,
  });
}

/** Without a media key the chat key stands in, where it opens one of the media models. */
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
