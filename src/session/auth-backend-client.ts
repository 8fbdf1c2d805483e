/*
 * Offers the account service through one interface with two implementations: one passes named
 * requests to the desktop shell, the other sends HTTP requests from the page. Both check that an
 * address is configured before they ask the service for anything. The shell client also hands that
 * address over first, through a promise that its methods share. The web client sends its requests
 * through send, except for feedback, which goes through upload to learn the progress. Refused or
 * failed web requests end as a Failure, with a separate wording for a service that can't be
 * reached.
 */
import {
  type AccountSession,
  type ManagedScope,
  requireAccount,
} from '../../shared/account-session.ts';
import type { AuthErrorAnswer } from '../../shared/envelope.ts';
import { Failure, messageOf } from '../../shared/failure.ts';
import { connectionAdviceIn } from '../../shared/failure-text.ts';
import { asObject, type Fields, fieldsOf, filledTextOf } from '../../shared/fields.ts';
import type { Payload } from '../../shared/ipc-contracts.ts';
import { parseJson } from '../../shared/parse-json.ts';
import { accountRefusal, isRefusedOnTheWay } from '../../shared/services/account-refusal.ts';
import { voiceFileName } from '../../shared/voice-file-name.ts';
import { forgetManagedSession, prepareManagedSession } from '../backend/browser/managed-session.ts';
import { blobToDataUrl } from '../backend/data-url.ts';
import { callShell } from '../backend/shell.ts';
import { timeZone } from '../backend/time-zone.ts';
import { unwrapAuthError } from './auth-errors.ts';
import { runOnce } from './shared-promise.ts';

/** The functions of the account service. */
export interface AuthBackendClient {
  /**
   * False for an empty address. The methods that need the service then reject instead of asking.
   */
  isConfigured(): boolean;
  /**
   * Why no connection is possible, if that can be found out. The page itself hears only that there is none.
   */
  findConnectionTrouble(): Promise<string | undefined>;
  exchangeFirebaseToken(idToken: string): Promise<AccountSession>;
  getEntitlement(idToken: string): Promise<Record<string, unknown>>;
  ensureManagedProvider(idToken: string, repairScope?: ManagedScope): Promise<AccountSession>;
  clearManagedCredentials(): Promise<unknown>;
  transcribeVoice(
    idToken: string,
    recording: Blob,
    durationSeconds: number | undefined,
  ): Promise<Record<string, unknown>>;
  openExternal(url: string): Promise<unknown>;
  /** Saves whether the person agrees to how the assistant handles data. */
  setAgentDataConsent(
    idToken: string,
    accepted: boolean,
    policyVersion: string,
  ): Promise<Record<string, unknown>>;
  /** Sends feedback. `onProgress` gets the number of uploaded screenshots, as far as it is known. */
  sendFeedback(
    idToken: string,
    feedback: Feedback,
    onProgress: (done: number) => void,
  ): Promise<unknown>;
  /** Reports progress in the tutorial. The answer holds all progress that the service knows. */
  recordOnboardingProgress(
    idToken: string,
    progress: OnboardingProgress,
  ): Promise<Record<string, unknown>>;
}

/** The person's feedback with its attachments. */
export type Feedback = Omit<Payload<'feedback'>, 'idToken' | 'timezone'>;

/**
 * The clients add the token and the time zone themselves, so callers can't pass them.
 */
type OnboardingProgress = Omit<Payload<'onboarding-progress'>, 'idToken' | 'timezone'>;

/** In the desktop application, the shell calls the account service and keeps the credentials. */
export function createShellAuthClient(baseUrl: string, call = callShell): AuthBackendClient {
  // Created once per client, so the methods below share one wrapped call instead of each sending
  // the address for itself.
  const sendBaseUrl = runOnce(() => call('set-cloud-base-url', { baseUrl }));

  // Must be awaited before a request that needs the service, because this is how the shell learns
  // the address. The check comes first, so an empty address is never handed over. Clearing
  // credentials and opening a link need no address and skip this.
  async function ensureAuthBackendBaseUrl() {
    requireBaseUrl(baseUrl);
    await sendBaseUrl();
  }

  return {
    isConfigured: () => baseUrl !== '',
    async findConnectionTrouble() {
      await ensureAuthBackendBaseUrl();
      // The token is the plain word none because only the text of an error answer is wanted.
      // Calling unwrapAuthError here would throw that text instead of returning it.
      const answer = await call('account-status', { idToken: 'none' });
      const { message = '' } = (answer as Partial<AuthErrorAnswer>).__authError ?? {};
      // The advice serves only as a test. If the message contains any, the whole message is
      // returned and not the advice.
      return connectionAdviceIn(message) && message;
    },
    async exchangeFirebaseToken(idToken) {
      await ensureAuthBackendBaseUrl();
      // The shell reports a rejected account as an ordinary answer with an __authError field.
      // Unwrapping turns it into a thrown Failure that keeps the status and code, so it can't pass
      // for a session.
      return unwrapAuthError(await call('sign-in-exchange', { idToken, ...timeZone() }));
    },
    async getEntitlement(idToken) {
      await ensureAuthBackendBaseUrl();
      return unwrapAuthError(await call('account-status', { idToken, ...timeZone() }));
    },
    async ensureManagedProvider(idToken, repairScope) {
      await ensureAuthBackendBaseUrl();
      // Spreading an undefined scope adds nothing, so the key is absent unless a repair is asked
      // for.
      const payload = { idToken, ...timeZone(), ...(repairScope && { repairScope }) };
      return call('ensure-managed-provider', payload);
    },
    clearManagedCredentials: () => call('clear-managed-credentials', {}),
    async transcribeVoice(idToken, recording, durationSeconds) {
      await ensureAuthBackendBaseUrl();
      // The recording travels to the shell as text in a data URL, while the web client appends the
      // Blob itself to a form.
      const audioDataUrl = await blobToDataUrl(recording);
      const payload = { idToken, audioDataUrl, durationSeconds, ...timeZone() };
      return sayPlainly(call('voice-transcription', payload));
    },
    openExternal: (url) => call('open-in-browser', { url }),
    async setAgentDataConsent(idToken, accepted, policyVersion) {
      await ensureAuthBackendBaseUrl();
      const payload = { idToken, accepted, policyVersion, ...timeZone() };
      return sayPlainly(call('agent-data-agreement', payload));
    },
    // Takes no onProgress, so in the desktop application the caller gets no progress, which the
    // interface allows.
    async sendFeedback(idToken, feedback) {
      await ensureAuthBackendBaseUrl();
      return sayPlainly(call('feedback', { idToken, ...feedback, ...timeZone() }));
    },
    async recordOnboardingProgress(idToken, progress) {
      await ensureAuthBackendBaseUrl();
      return fieldsOf(await call('onboarding-progress', { idToken, ...progress, ...timeZone() }));
    },
  };
}

/**
 * Applies to requests through send that pass no limit of their own.
 */
const TIMEOUT_MS = 30_000;
/** Uploading and converting minutes of speech takes a while. */
const TRANSCRIPTION_TIMEOUT_MS = 300_000;
/** Four screenshots may be thirty megabytes. */
const FEEDBACK_TIMEOUT_MS = 300_000;
/**
 * Returns the error instead of throwing it, because upload has to hand it to reject while the
 * others throw it. The general advice is used when the cause's text yields none.
 */
const unreachable = (cause: unknown) => {
  const advice = connectionAdviceIn(messageOf(cause)) ?? 'Check your connection and try again.';
  return new Failure(`Couldn't reach the account service. ${advice}`, {
    code: 'ENETUNREACH',
    cause,
  });
};

/** Replaces network errors by a message that people can understand. */
const sayPlainly = <Answer>(asked: Promise<Answer>) =>
  asked.catch((error) => {
    // Other errors pass through unchanged, so a refusal by the service keeps its own text and
    // status.
    throw error.code === 'NETWORK_ERROR' ? unreachable(error) : error;
  });

const FEEDBACK_FAILED = 'Failed to send feedback';
/**
 * Only for bodies of JSON text. A form must go without it.
 */
const JSON_BODY = { 'Content-Type': 'application/json' };

/** In a browser, the page calls the account service itself. */
export function createWebAuthClient(baseUrl: string): AuthBackendClient {
  // Resolves only with a readable object from a successful response. The fallback is the text for
  // a refusal whose body has no filled error field.
  async function send(
    path: string,
    idToken: string,
    fallback: string,
    init: RequestInit = {},
    timeoutMs = TIMEOUT_MS,
  ) {
    requireBaseUrl(baseUrl);
    // The token is spread in last, so init can't replace it. Headers in init must be a plain
    // object, since spreading a Headers instance yields nothing. The time limit also covers
    // reading the body.
    const response = await fetch(baseUrl + path, {
      ...init,
      headers: { ...init.headers, Authorization: `Bearer ${idToken}` },
      signal: AbortSignal.timeout(timeoutMs),
    }).catch((cause) => {
      throw unreachable(cause);
    });
    // A body that isn't JSON becomes undefined here instead of raising a parsing error, so that
    // the status and the body can be judged together below.
    const body = asObject(await response.json().catch(() => undefined));
    const { status: statusCode } = response;
    // A network's own sign-in page also answers with status 200.
    if ((response.ok && !body) || isRefusedOnTheWay(statusCode, body)) {
      throw unreachable(new Failure('The answer is not readable'));
    }
    // The type is only asserted. A caller that depends on an account has to check for it, as the
    // token exchange does with requireAccount.
    if (response.ok) return body as AccountSession & Fields;
    // The status travels with the error because isAuthSessionError relies on it: 401 or 403 means
    // a rejected account, while 500 doesn't.
    throw new Failure(accountRefusal(statusCode, filledTextOf(body?.error) ?? fallback), {
      statusCode,
    });
  }

  return {
    isConfigured: () => baseUrl !== '',
    findConnectionTrouble: async () => undefined,
    // If requireAccount throws, the step after it doesn't run. prepareManagedSession itself is
    // called as soon as the request has started, and only the function it returns waits for the
    // answer.
    exchangeFirebaseToken: (idToken) =>
      send(
        '/auth/firebase/session?includeUsage=false',
        idToken,
        'Failed to exchange Firebase token',
        {
          method: 'POST',
          headers: { ...JSON_BODY, ...timeZoneHeader() },
          body: JSON.stringify({ idToken }),
        },
      )
        .then(requireAccount)
        .then(prepareManagedSession()),
    getEntitlement: (idToken) => send('/me/entitlement', idToken, 'Failed to load account usage'),
    // The inputs travel as headers, so the body is an empty JSON object. The repair header is
    // present only when a scope is given.
    ensureManagedProvider: (idToken, repairScope) =>
      send('/managed/provider/session', idToken, 'Failed to prepare managed provider', {
        method: 'POST',
        headers: {
          ...JSON_BODY,
          ...(repairScope && { 'X-Morlavex-Repair-Managed-Key': repairScope }),
          ...timeZoneHeader(),
        },
        body: '{}',
      }).then(prepareManagedSession()),
    // Touches only what this page holds and asks the service nothing, so it works without an
    // address.
    async clearManagedCredentials() {
      forgetManagedSession();
      return { success: true };
    },
    // Sets no content type, because the browser must write it together with the boundary that
    // separates the form's parts.
    transcribeVoice(idToken, recording, durationSeconds) {
      const body = new FormData();
      body.append('file', recording, voiceFileName(recording));
      // An unknown duration and a duration of 0 are both left out.
      if (durationSeconds) body.append('durationSeconds', String(durationSeconds));
      return send(
        '/managed/voice/transcriptions',
        idToken,
        'Failed to transcribe voice input',
        { method: 'POST', headers: timeZoneHeader(), body },
        TRANSCRIPTION_TIMEOUT_MS,
      );
    },
    async openExternal(url) {
      // With noopener, window.open returns null even when it succeeds, so its result can't tell
      // anything about the outcome.
      window.open(url, '_blank', 'noopener,noreferrer');
      return { success: true };
    },
    setAgentDataConsent: (idToken, accepted, policyVersion) =>
      send('/me/agent-data-consent', idToken, 'Failed to save Agent data agreement', {
        method: 'POST',
        headers: { ...JSON_BODY, ...timeZoneHeader() },
        body: JSON.stringify({ accepted, policyVersion }),
      }),
    // Bypasses send to get upload progress, and therefore repeats the address check and the
    // authorization header.
    async sendFeedback(idToken, feedback, onProgress) {
      requireBaseUrl(baseUrl);
      const count = feedback.screenshots?.length ?? 0;
      const { status, text } = await upload(`${baseUrl}/feedback`, {
        headers: { ...JSON_BODY, ...timeZoneHeader(), Authorization: `Bearer ${idToken}` },
        body: JSON.stringify(feedback),
        // Rounds up to the screenshot under way: with 4 screenshots, a share of 0.3 gives 1.2 and
        // reports 2. The lower bound makes it 1 at a share of 0, and also when there are no
        // screenshots.
        onShare: (share) => onProgress(Math.max(1, Math.min(count, Math.ceil(share * count)))),
      });
      const answer = fieldsOf(parseJson(text));
      const isOk = status >= 200 && status < 300;
      // A successful status isn't enough, the answer must also confirm the success.
      if (isOk && answer.success === true) return answer;
      const reason = filledTextOf(answer.message) ?? filledTextOf(answer.error) ?? FEEDBACK_FAILED;
      // With a successful status there is no refusal to word, so the service's reason is used as
      // it is.
      throw new Failure(isOk ? reason : accountRefusal(status, reason));
    },
    recordOnboardingProgress: (idToken, progress) =>
      send('/me/onboarding/progress', idToken, 'Failed to save onboarding progress', {
        method: 'POST',
        headers: { ...JSON_BODY, ...timeZoneHeader() },
        body: JSON.stringify(progress),
      }),
  };
}

interface Upload {
  headers: Record<string, string>;
  body: string;
  /** Called with the uploaded share, from 0 to 1. */
  onShare(share: number): void;
}

/**
 * Resolves for refusals too, so the caller must check the status. It rejects only when the
 * connection fails or the time runs out.
 */
const upload = (url: string, { headers, body, onShare }: Upload) =>
  new Promise<{ status: number; text: string }>((resolve, reject) => {
    // `fetch` reports no upload progress.
    const request = new XMLHttpRequest();
    request.timeout = FEEDBACK_TIMEOUT_MS;
    // Must be set before send, or the browser reports no upload events. Without a computable
    // length the total is 0 and no share can be formed.
    request.upload.onprogress = ({ lengthComputable, loaded, total }) => {
      if (lengthComputable) onShare(loaded / total);
    };
    request.onload = () => resolve({ status: request.status, text: request.responseText });
    request.onerror = () => reject(unreachable(undefined));
    request.ontimeout = request.onerror;
    // Headers can be set only after open and before send.
    request.open('POST', url);
    for (const [name, value] of Object.entries(headers)) request.setRequestHeader(name, value);
    request.send(body);
  });

/**
 * Without this check, a path joined to an empty address would be requested from the page's own
 * server.
 */
function requireBaseUrl(baseUrl: string) {
  if (!baseUrl) throw new Failure('APP_BACKEND_BASE_URL is not configured');
}

/**
 * An unknown time zone gives an empty object, so spreading it adds no header rather than one with
 * the text undefined.
 */
function timeZoneHeader(): Record<string, string> {
  const { timezone } = timeZone();
  return timezone ? { 'X-Morlavex-Timezone': timezone } : {};
}
