/*
 * Answers the page's account requests by calling the account service with the person's id token. A
 * session from sign-in or from the request for managed models has its keys installed in this
 * process and handed to a callback, while the page gets a copy without the credentials. One
 * counter ties the handlers together: sign-in, restoring and clearing raise it, and guarded
 * answers that were under way at that moment fail with status 409. The other handlers mostly
 * forward a single request and require an object in return.
 */
import {
  type AccountSession,
  type AccountUser,
  requireAccount,
  unreadableAnswer,
} from '../../shared/account-session.ts';
import { Failure, invalidRequest, messageOf } from '../../shared/failure.ts';
import { isObject } from '../../shared/fields.ts';
import type { Handlers } from '../../shared/ipc-contracts.ts';
import { buildAuthHeaders } from '../../shared/services/auth-headers.ts';
import { voiceFileName } from '../../shared/voice-file-name.ts';
import { withoutTrailingSlashes } from '../../shared/without-trailing-slashes.ts';
import type {
  KeyedAccountSession,
  ManagedProviderBootstrap,
} from '../services/providers/managed-account/account-keys.ts';
import {
  clearManagedProviderCredentials,
  installManagedProviderBootstrap,
} from '../services/providers/managed-provider-credentials.ts';
import { callAuthBackend, resolveAuthBackendBaseUrl } from './auth-backend.ts';
import { audioDataUrlToBlob } from './voice-recording.ts';

/**
 * Used only for the sign-in exchange. The abort signal made from it covers reading the body as
 * well as waiting for the response.
 */
const EXCHANGE_TIMEOUT_MS = 30_000;

/**
 * Every callback is optional and is skipped when absent. Without `onRestoreLocalAccount`,
 * restoring reports `restored: false`.
 */
export interface AccountBridgeCallbacks {
  getBackendBaseUrl?(): string | undefined;
  setBackendBaseUrl?(baseUrl: string): void;
  openExternal?(url: string): void | Promise<void>;
  onAuthenticatedAccount?(user: AccountUser | undefined): void | Promise<void>;
  onClearAuthenticatedAccount?(): void | Promise<void>;
  onRestoreLocalAccount?(
    firebaseUid: string,
  ): { restored: boolean } | Promise<{ restored: boolean }>;
  onManagedProviderBootstrap?(
    session: ManagedProviderBootstrap['payload'],
    context: ManagedProviderBootstrap['context'],
  ): void | Promise<void>;
  onClearManagedCredentials?(): void | Promise<void>;
}

interface SignedIn {
  idToken: string;
  timezone?: string;
}

const JSON_BODY = { 'Content-Type': 'application/json' };

/**
 * Creates the handlers that pass requests of the page on to the account service. They take the keys for
 * managed models out of the answers, so that the page never gets them.
 */
export function createAccountBridgeHandlers(callbacks: AccountBridgeCallbacks) {
  /**
   * Increased with every change of the account. Answers to requests from before a change are dropped.
   */
  let accountGeneration = 0;

  function requireCurrentAccount(generation: number) {
    if (generation === accountGeneration) return;
    throw new Failure('Account changed; discard stale response', { statusCode: 409 });
  }

  // The default for `generation` is evaluated when the function is called, before anything is
  // awaited. It therefore holds the number that was current when the request was sent.
  async function forCurrentAccount<Result>(
    request: Promise<Result>,
    generation = accountGeneration,
  ): Promise<Result> {
    try {
      return await request;
    } finally {
      // Throwing in `finally` replaces the request's own outcome. After a change of the account, a
      // failed request is reported as 409 too, not with its own error.
      requireCurrentAccount(generation);
    }
  }

  // Passes the getter and not its result, so an address set by `set-cloud-base-url` can take
  // effect with the next request.
  const call = (path: string, request: RequestInit) =>
    callAuthBackend(path, request, callbacks.getBackendBaseUrl);

  const post = (
    path: string,
    { idToken, timezone }: SignedIn,
    body: object,
    { headers = {}, signal }: { headers?: Record<string, string>; signal?: AbortSignal } = {},
  ) =>
    call(path, {
      method: 'POST',
      headers: buildAuthHeaders(idToken, { ...JSON_BODY, ...headers }, timezone),
      body: JSON.stringify(body),
      signal,
    });

  /** Installs the keys of a new session. The returned function passes them on to the backend. */
  function installSession(session: KeyedAccountSession, { idToken, timezone }: SignedIn) {
    // Built once, so that the installed keys and the later callback get the same token and the
    // same backend address.
    const context = {
      idToken,
      timezone,
      backendBaseUrl: resolveAuthBackendBaseUrl(callbacks.getBackendBaseUrl),
    };
    // Runs at once, while the hand-over waits until the returned function is called. This lets
    // sign-in continue without the hand-over and lets `ensure-managed-provider` await it.
    installManagedProviderBootstrap(session, context);
    // Being `async`, it turns an error thrown directly by the callback into a rejection, which the
    // `catch` at sign-in depends on.
    return async () => callbacks.onManagedProviderBootstrap?.(session, context);
  }

  return {
    'restore-local-account': async ({ firebaseUid }) => {
      // Raised before the first `await`, so that answers for the previous account are already
      // outdated while the restore runs.
      accountGeneration += 1;
      return (await callbacks.onRestoreLocalAccount?.(firebaseUid)) ?? { restored: false };
    },

    'set-cloud-base-url': ({ baseUrl }) => {
      const address = withoutTrailingSlashes(baseUrl);
      // Checked after the slashes are removed, so an address with nothing left by then is refused
      // as well.
      if (!address) throw invalidRequest('baseUrl is required');
      callbacks.setBackendBaseUrl?.(address);
      return { success: true };
    },

    'sign-in-exchange': async (signedIn) => {
      accountGeneration += 1;
      // Keeps the number of this sign-in. If it is 5 and a second sign-in raises the counter to 6,
      // the first one fails at its next check.
      const generation = accountGeneration;
      const answer = post(
        '/auth/firebase/session?includeUsage=false',
        signedIn,
        { idToken: signedIn.idToken },
        { signal: AbortSignal.timeout(EXCHANGE_TIMEOUT_MS) },
      );
      const session = requireAccount<KeyedAccountSession>(
        await forCurrentAccount(answer, generation),
      );
      // Awaited before the keys are installed. If the callback fails, the sign-in fails and
      // installs nothing.
      await callbacks.onAuthenticatedAccount?.(session.user);
      // The person may have signed out during the callback. The keys must not be installed then.
      requireCurrentAccount(generation);
      const handOver = installSession(session, signedIn);
      // Not awaited, so the page need not wait for the hand-over. The `catch` keeps a failure from
      // becoming an unhandled rejection.
      handOver().catch((error) => {
        console.error('[Auth] Background credential handoff failed:', messageOf(error));
      });
      return withoutCredentials(session);
    },

    'ensure-managed-provider': async ({ repairScope, ...signedIn }) => {
      // Undefined when `repairScope` is undefined. The default in `post` then applies and no extra
      // header is sent.
      const headers = repairScope && { 'X-Morlavex-Repair-Managed-Key': repairScope };
      const answer = post('/managed/provider/session', signedIn, {}, { headers });
      const session: KeyedAccountSession = requireObject(await forCurrentAccount(answer));
      // Unlike at sign-in, the hand-over is awaited here, so its failure also fails this request.
      await installSession(session, signedIn)();
      return withoutCredentials(session);
    },

    'clear-managed-credentials': async () => {
      // Comes first, so that a session still under way is dropped and cannot bring back the keys
      // cleared below.
      accountGeneration += 1;
      clearManagedProviderCredentials();
      // Clears the local account first, because the other callback can wait for the network.
      try {
        await callbacks.onClearAuthenticatedAccount?.();
      } finally {
        // Runs even if the first callback fails. That error still reaches the caller, unless this
        // callback fails too and replaces it.
        await callbacks.onClearManagedCredentials?.();
      }
      return { success: true };
    },

    'account-status': async ({ idToken, timezone }) => {
      const headers = buildAuthHeaders(idToken, {}, timezone);
      return requireObject(await forCurrentAccount(call('/me/entitlement', { headers })));
    },

    'voice-transcription': async ({ idToken, timezone, audioDataUrl, durationSeconds }) => {
      const recording = audioDataUrlToBlob(audioDataUrl);
      const form = new FormData();
      form.append('file', recording, voiceFileName(recording));
      // Compared with `undefined`, so a duration of 0 is still sent.
      if (durationSeconds !== undefined) form.append('durationSeconds', String(durationSeconds));
      // No content type is given, because `fetch` has to set the multipart one itself, including
      // the boundary of the form.
      const headers = buildAuthHeaders(idToken, {}, timezone);
      return requireObject(
        await call('/managed/voice/transcriptions', { method: 'POST', headers, body: form }),
      );
    },

    'agent-data-agreement': async ({ accepted, policyVersion, ...signedIn }) =>
      requireObject(await post('/me/agent-data-consent', signedIn, { accepted, policyVersion })),

    'onboarding-progress': async ({ idToken, timezone, ...progress }) =>
      requireObject(await post('/me/onboarding/progress', { idToken, timezone }, progress)),

    feedback: async ({ idToken, timezone, ...feedback }) =>
      requireObject(await post('/feedback', { idToken, timezone }, feedback)),

    'open-in-browser': async ({ url }) => {
      if (!url.trim()) throw invalidRequest('url is required');
      await callbacks.openExternal?.(url);
      return { success: true };
    },
  } satisfies Partial<Handlers>;
}

/** Requires an object as the answer. Sign-in pages of public networks answer with status 200 as well. */
function requireObject(answer: unknown) {
  if (isObject(answer)) return answer;
  throw unreadableAnswer();
}

/**
 * Builds new objects and leaves the given session unchanged, because the hand-over started at
 * sign-in may still be using its credentials.
 */
function withoutCredentials({ managedProvider, ...session }: KeyedAccountSession): AccountSession {
  if (!managedProvider) return session;
  const { credentials: _, ...provider } = managedProvider;
  return { ...session, managedProvider: provider };
}
