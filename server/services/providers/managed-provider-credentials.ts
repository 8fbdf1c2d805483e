import { randomUUID } from 'node:crypto';
import type {
  AccountSession,
  ManagedProvider,
  ManagedProviderStatus,
  ManagedScope,
} from '../../../shared/account-session.ts';
import { Failure } from '../../../shared/failure.ts';
import { MORLAVEX_MANAGED_MEDIA_MODELS } from '../../../shared/morlavex-managed-models.ts';
import { pause } from '../../../shared/pause.ts';
import { withoutTrailingSlashes } from '../../../shared/without-trailing-slashes.ts';
import { cloudBaseUrl } from '../../utils/cloud-base-url.ts';
import { readTokenClaims } from '../../utils/token-claims.ts';

const REPAIR_TIMEOUT_MS = 30_000;
const DEFAULT_RETRY_MS = 5000;
const PAUSE_BEFORE_CHECK_MS = 1000;
/** The HTTP statuses of a service that is restarting. */
const AWAY = [502, 503, 504];

interface Credential {
  apiKey?: string;
  /** The gateway models that this key may use. */
  models?: string[];
  [field: string]: unknown;
}

type Credentials = { [Scope in ManagedScope]?: Credential | null };

/** The account service's answer with the keys. It must not leave the shell and the backend. */
export interface KeyedAccountSession extends AccountSession {
  managedProvider?: ManagedProvider & { credentials?: Credentials | null };
}

/** The sign-in data for requests to the account service. */
export interface SignInContext {
  idToken?: string;
  timezone?: string;
  backendBaseUrl?: string;
}

export interface ManagedProviderBootstrap {
  payload: KeyedAccountSession;
  context: SignInContext;
}

interface KeyedState extends Required<SignInContext> {
  status: 'ready';
  baseUrl: string;
  userId: string;
  managedModels: string[];
  credentials: Credentials;
}

interface KeylessState extends Required<SignInContext> {
  status: ManagedProviderStatus;
  error: string;
  retryAfterMs: number;
}

export type ManagedProviderState = KeyedState | KeylessState;

export interface ManagedCredential extends Credential {
  apiKey: string;
  baseUrl: string;
  userId: string;
  managedModels: string[];
}

export interface AgentDataConsent {
  accepted: true;
  [field: string]: unknown;
}

const mediaGatewayIds = new Set(MORLAVEX_MANAGED_MEDIA_MODELS.map(({ gatewayId }) => gatewayId));

const reauthenticationRequired = (message: string, statusCode?: number) =>
  new Failure(message, { code: 'REAUTHENTICATION_REQUIRED', ...(statusCode && { statusCode }) });

export function createManagedProviderCredentials({ repairTimeoutMs = REPAIR_TIMEOUT_MS } = {}) {
  let state: ManagedProviderState | undefined;
  let repairs = new Map<ManagedScope, Promise<ManagedCredential>>();
  const listeners = new Set<() => void>();
  /**
   * Aborted when the account's state first becomes known after the start, whether somebody is
   * signed in or not.
   */
  const firstWord = new AbortController();

  /** Calls the listener whenever new keys arrive, after a sign-in, a refresh or a repair. */
  function onManagedCredentials(listener: () => void) {
    listeners.add(listener);
  }

  function installManagedProviderBootstrap(
    payload: KeyedAccountSession | undefined,
    context: SignInContext = {},
  ) {
    repairs = new Map();
    return install(payload ?? {}, context);
  }

  function clearManagedProviderCredentials() {
    repairs = new Map();
    state = undefined;
    firstWord.abort();
  }

  /** Whether a sign-in token is that of another account than the one that is signed in now. */
  function isOfAnotherAccount(idToken: string | undefined) {
    const [given, current] = [idToken, state?.idToken].map((token) => readTokenClaims(token).sub);
    return given !== undefined && current !== undefined && given !== current;
  }

  /** Whether it is known that nobody is signed in. */
  const hasSignedOut = () => firstWord.signal.aborted && state === undefined;

  /**
   * Waits until the account's state is known, and returns whether somebody is signed in. The window
   * opens before the account service has answered.
   */
  async function awaitManagedAccount({
    limitMs = repairTimeoutMs,
    signal,
  }: {
    limitMs?: number;
    signal?: AbortSignal;
  } = {}) {
    await pause(limitMs, AbortSignal.any([firstWord.signal, ...(signal ? [signal] : [])]));
    signal?.throwIfAborted();
    if (firstWord.signal.aborted) return state !== undefined;
    throw new Failure(
      "Couldn't reach your account, so nothing was ordered. Check your connection and try again.",
      { code: 'ACCOUNT_UNREACHABLE', statusCode: 503 },
    );
  }

  function install(payload: KeyedAccountSession, context: SignInContext): ManagedProviderState {
    state = stateOf(payload, {
      idToken: context.idToken ?? '',
      timezone: context.timezone ?? '',
      backendBaseUrl: cloudBaseUrl(context.backendBaseUrl),
    });
    firstWord.abort();
    if ('credentials' in state) for (const listener of listeners) listener();
    return state;
  }

  function getManagedProviderCredential(scope: ManagedScope = 'chat'): ManagedCredential {
    if (state && 'credentials' in state) {
      const { baseUrl, userId, managedModels } = state;
      const credential = credentialOf(state, scope);
      if (credential?.apiKey && baseUrl) {
        return { ...credential, apiKey: credential.apiKey, baseUrl, userId, managedModels };
      }
    }
    const reported = state && 'error' in state ? state : undefined;
    throw new Failure(reported?.error ?? 'Managed model credentials are not ready', {
      code: 'MANAGED_PROVIDER_UNAVAILABLE',
      retryAfterMs: reported?.retryAfterMs ?? DEFAULT_RETRY_MS,
    });
  }

  function getManagedProviderPollingContext(): Required<SignInContext> {
    const context = signInContext();
    if (context.idToken && context.backendBaseUrl) return context;
    throw reauthenticationRequired('Managed video polling requires reauthentication', 401);
  }

  async function requireAgentDataConsent({
    signal,
    ...given
  }: SignInContext & { signal?: AbortSignal } = {}): Promise<AgentDataConsent> {
    signal?.throwIfAborted();
    const context = signInContext(given);
    if (!context.idToken || !context.backendBaseUrl) {
      throw reauthenticationRequired('Sign in again to review the Agent data agreement.', 401);
    }
    const checkFailed = (message: string, statusCode: number, cause?: unknown) =>
      new Failure(message, { code: 'AGENT_CONSENT_CHECK_FAILED', statusCode, cause });
    const patience = AbortSignal.timeout(repairTimeoutMs);
    const end = signal ? AbortSignal.any([signal, patience]) : patience;
    const check = () => ask(context, '/me/agent-data-consent', { signal: end });
    const checkAgain = async () => {
      await pause(PAUSE_BEFORE_CHECK_MS, end);
      return check().catch((cause) => {
        signal?.throwIfAborted();
        throw checkFailed('Could not verify the Agent data agreement. Try again.', 503, cause);
      });
    };
    const first = await check().catch(() => undefined);
    // Try once more, because the assistant checks this before each step, and a short failure should
    // not end a whole run.
    const isAway = !first || AWAY.includes(first.response.status);
    const { response, body } = isAway ? await checkAgain() : first;
    signal?.throwIfAborted();
    if (!response.ok) {
      const message = body.error || 'Could not verify the Agent data agreement.';
      throw checkFailed(String(message), response.status);
    }
    if (body.accepted !== true) {
      throw new Failure('Accept the Agent Beta Data Agreement before starting a run.', {
        code: 'AGENT_DATA_CONSENT_REQUIRED',
        statusCode: 403,
      });
    }
    return { ...body, accepted: true };
  }

  /**
   * Requests a new key after the gateway has refused the old one. Calls for the same scope share
   * one request. Requests for different scopes run one after the other, since each answer contains
   * the keys of all scopes, and an older answer would restore a key that was just replaced.
   */
  function repairManagedProviderCredentials({
    scope = 'chat',
    ...given
  }: SignInContext & { scope?: ManagedScope } = {}): Promise<ManagedCredential> {
    const running = repairs;
    const sameScope = running.get(scope);
    if (sameScope) return sameScope;

    const overtaken = () => running !== repairs;
    const repair = Promise.allSettled(running.values()).then(async () => {
      if (!signInContext(given).idToken) await awaitManagedAccount();
      if (!overtaken()) {
        const context = signInContext(given);
        const payload = await requestRepair(scope, context);
        // Ignore the answer if the user has signed out or in again meanwhile.
        if (!overtaken()) install(payload, context);
      }
      return getManagedProviderCredential(scope);
    });
    running.set(scope, repair);
    const forget = () => running.delete(scope);
    repair.then(forget, forget);
    return repair;
  }

  async function requestRepair(scope: ManagedScope, context: Required<SignInContext>) {
    if (!context.idToken || !context.backendBaseUrl) {
      throw reauthenticationRequired('Managed model credentials require Firebase reauthentication');
    }
    const request = {
      method: 'POST',
      headers: {
        'Content-Type': 'application/json',
        'X-Morlavex-Repair-Managed-Key': scope,
        'X-Morlavex-Recovery-ID': randomUUID(),
      },
      body: '{}',
      signal: AbortSignal.timeout(repairTimeoutMs),
    };
    const send = () => ask(context, '/managed/provider/session', request);
    const { response, body } = await send()
      .catch(send)
      .catch((cause) => {
        throw new Failure('Managed model service is temporarily unreachable. Please try again.', {
          code: 'MANAGED_PROVIDER_UNAVAILABLE',
          retryAfterMs: 1000,
          cause,
        });
      });
    if (response.ok) return body as KeyedAccountSession;
    throw new Failure(
      String(body.error || `Managed credential repair failed (${response.status})`),
      {
        code:
          response.status === 401 ? 'REAUTHENTICATION_REQUIRED' : 'MANAGED_PROVIDER_UNAVAILABLE',
        statusCode: response.status,
      },
    );
  }

  function signInContext(given: SignInContext = {}): Required<SignInContext> {
    return {
      idToken: given.idToken?.trim() || state?.idToken.trim() || '',
      timezone: given.timezone?.trim() || state?.timezone.trim() || '',
      backendBaseUrl: cloudBaseUrl(given.backendBaseUrl?.trim() || state?.backendBaseUrl),
    };
  }

  return {
    onManagedCredentials,
    installManagedProviderBootstrap,
    clearManagedProviderCredentials,
    hasSignedOut,
    isOfAnotherAccount,
    awaitManagedAccount,
    getManagedProviderCredential,
    getManagedProviderPollingContext,
    requireAgentDataConsent,
    repairManagedProviderCredentials,
  };
}

function stateOf(
  { managedProvider, user }: KeyedAccountSession,
  context: Required<SignInContext>,
): ManagedProviderState {
  const { status, credentials, baseUrl, userId, managedModels } = managedProvider ?? {};
  if (status === 'ready' && credentials && baseUrl) {
    return {
      status,
      baseUrl: withoutTrailingSlashes(baseUrl),
      userId: userId || user?.id || '',
      managedModels: [...(managedModels ?? [])],
      credentials: { ...credentials },
      ...context,
    };
  }
  return {
    status: status || 'temporarily_unavailable',
    error: managedProvider?.error || 'Managed model service is unavailable',
    retryAfterMs: Number(managedProvider?.retryAfterMs) || DEFAULT_RETRY_MS,
    ...context,
  };
}

/**
 * The key for a scope. Without a media key, the chat key is used, limited to the managed media
 * models.
 */
function credentialOf({ credentials, managedModels }: KeyedState, scope: ManagedScope) {
  const own = credentials[scope];
  if (scope !== 'media' || own?.apiKey || !credentials.chat?.apiKey) return own;
  const models = managedModels.filter((id) => mediaGatewayIds.has(id));
  return models.length > 0 ? { ...credentials.chat, models } : own;
}

/**
 * Sends a request to the account service. An answer that isn't a JSON object becomes an empty one.
 */
async function ask(
  { idToken, timezone, backendBaseUrl }: Required<SignInContext>,
  path: string,
  { headers, ...request }: RequestInit & { headers?: Record<string, string> },
) {
  const response = await fetch(`${backendBaseUrl}${path}`, {
    ...request,
    headers: {
      Authorization: `Bearer ${idToken}`,
      ...(timezone && { 'X-Morlavex-Timezone': timezone }),
      ...headers,
    },
  });
  return { response, body: objectOf(await response.text()) };
}

function objectOf(text: string): Record<string, unknown> {
  try {
    const value = JSON.parse(text);
    return value && typeof value === 'object' ? value : {};
  } catch {
    return {};
  }
}

/** The credentials that the whole process shares. */
export const {
  onManagedCredentials,
  installManagedProviderBootstrap,
  clearManagedProviderCredentials,
  hasSignedOut,
  isOfAnotherAccount,
  awaitManagedAccount,
  getManagedProviderCredential,
  getManagedProviderPollingContext,
  requireAgentDataConsent,
  repairManagedProviderCredentials,
} = createManagedProviderCredentials();
