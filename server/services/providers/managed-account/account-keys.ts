import type {
  AccountSession,
  ManagedProvider,
  ManagedProviderStatus,
  ManagedScope,
} from '../../../../shared/account-session.ts';
import { Failure } from '../../../../shared/failure.ts';
import { MORLAVEX_MANAGED_MEDIA_MODELS } from '../../../../shared/morlavex-managed-models.ts';
import { pause } from '../../../../shared/pause.ts';
import { withoutTrailingSlashes } from '../../../../shared/without-trailing-slashes.ts';
import { cloudBaseUrl } from '../../../utils/cloud-base-url.ts';
import { readTokenClaims } from '../../../utils/token-claims.ts';
import { reauthenticationRequired, type SignInContext } from './account-service.ts';

const DEFAULT_RETRY_MS = 5000;
/** The longest wait for a new sign-in token, which the window fetches within seconds. */
const RENEWAL_LIMIT_MS = 15_000;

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

export type AccountKeys = ReturnType<typeof createAccountKeys>;

/** Holds the keys for the managed models, and the sign-in of the account that they belong to. */
export function createAccountKeys(patienceMs: number) {
  let state: ManagedProviderState | undefined;
  const listeners = new Set<() => void>();
  /**
   * Aborted when the account's state first becomes known after the start, whether somebody is
   * signed in or not.
   */
  const firstWord = new AbortController();
  /** Aborted when the next sign-in arrives. */
  let nextSignIn = new AbortController();
  /** Whether the token was valid when it came. By a clock that is wrong, none ever is. */
  let wasValid = false;

  function signInContext(given: SignInContext = {}): Required<SignInContext> {
    return {
      idToken: given.idToken?.trim() || state?.idToken.trim() || '',
      timezone: given.timezone?.trim() || state?.timezone.trim() || '',
      backendBaseUrl: cloudBaseUrl(given.backendBaseUrl?.trim() || state?.backendBaseUrl),
    };
  }

  /** Whether a sign-in token is that of another account than the one that is signed in now. */
  function isOfAnotherAccount(idToken: string | undefined) {
    const [given, current] = [idToken, state?.idToken].map((token) => readTokenClaims(token).sub);
    return given !== undefined && current !== undefined && given !== current;
  }

  /** The given sign-in, or the account's own in place of one that has run out. */
  function newestSignIn(given: SignInContext = {}) {
    const isUsable = !hasExpired(given.idToken) || isOfAnotherAccount(given.idToken);
    return signInContext(isUsable ? given : { ...given, idToken: undefined });
  }

  return {
    signInContext,

    /**
     * The sign-in for a request. Its token runs out while the computer sleeps; the new one is then waited
     * for.
     */
    async lastingSignIn(given?: SignInContext, signal?: AbortSignal) {
      if (wasValid && hasExpired(newestSignIn(given).idToken)) {
        const ends = [nextSignIn.signal, ...(signal ? [signal] : [])];
        await pause(RENEWAL_LIMIT_MS, AbortSignal.any(ends));
        signal?.throwIfAborted();
      }
      return newestSignIn(given);
    },

    install(payload: KeyedAccountSession, context: SignInContext): ManagedProviderState {
      state = stateOf(payload, {
        idToken: context.idToken ?? '',
        timezone: context.timezone ?? '',
        backendBaseUrl: cloudBaseUrl(context.backendBaseUrl),
      });
      wasValid = !hasExpired(state.idToken);
      firstWord.abort();
      nextSignIn.abort();
      nextSignIn = new AbortController();
      if ('credentials' in state) for (const listener of listeners) listener();
      return state;
    },

    clear() {
      state = undefined;
      firstWord.abort();
    },

    /** Calls the listener whenever new keys arrive, after a sign-in, a refresh or a repair. */
    onManagedCredentials: (listener: () => void) => void listeners.add(listener),

    isOfAnotherAccount,

    /** Whether it is known that nobody is signed in. */
    hasSignedOut: () => firstWord.signal.aborted && state === undefined,

    /**
     * Waits until the account's state is known, and returns whether somebody is signed in. The window
     * opens before the account service has answered.
     */
    async awaitManagedAccount({
      limitMs = patienceMs,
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
    },

    getManagedProviderCredential(scope: ManagedScope = 'chat'): ManagedCredential {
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
    },

    getManagedProviderPollingContext: () => requireSignIn(signInContext()),
  };
}

export function requireSignIn(context: Required<SignInContext>) {
  if (context.idToken && context.backendBaseUrl) return context;
  throw reauthenticationRequired('Managed video polling requires reauthentication', 401);
}

function hasExpired(idToken: string | undefined) {
  const { exp } = readTokenClaims(idToken);
  return typeof exp === 'number' && exp * 1000 <= Date.now();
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

const mediaGatewayIds = new Set(MORLAVEX_MANAGED_MEDIA_MODELS.map(({ gatewayId }) => gatewayId));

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
