/*
 * Answers the sandbox's account routes for the user whose ID token came with the call. The
 * handlers first identify the caller, which throws a Refusal for a faulty token, then check the
 * input where there is any. Changes are made inside accounts.edit, so reading and writing an
 * account happen under one lock of the account file. Session routes combine the user, entitlement,
 * managed provider and onboarding into one answer.
 */
import { type Area, type Call, Refusal } from '../http/call.ts';
import type { Account } from './account.ts';
import type { Accounts, TokenFault } from './accounts.ts';
import { MANAGED_MODELS, managedProvider, repairKey } from './managed-access.ts';
import { onboardingAnswer, recordProgress } from './onboarding.ts';
import { release, reserve, usageOf } from './usage.ts';

/**
 * Reported with an empty answer while the user hasn't responded yet. A given answer keeps the
 * version sent by the client.
 */
const POLICY_VERSION = '2026-07-25';

const TOKEN_FAULTS: Record<TokenFault, [status: number, message: string]> = {
  invalid: [401, 'The sign-in token is not valid'],
  unknown: [401, 'There is no such account'],
  expired: [401, 'The sign-in token has expired'],
  disabled: [403, 'This account is disabled'],
};

/** The account whose ID token the call carries. */
export function callerOf(accounts: Accounts, call: Call): Account {
  const owner = accounts.ownerOf(call.bearer, 'id');
  if (!owner.fault) return owner.account;
  // An expired token gives 401, while a disabled account gives 403, as signing in again wouldn't
  // help there.
  throw new Refusal(...TOKEN_FAULTS[owner.fault]);
}

/**
 * A stand-in for the maker's account service. Every route needs an ID token of the hosted sign-in.
 */
export function accountService(accounts: Accounts, gatewayUrl: string | undefined): Area {
  const caller = (call: Call) => callerOf(accounts, call);

  // Built inside edit, so all parts of the answer describe the same state of the account, and any
  // change that a helper makes to it is stored.
  const session = (uid: string, { includeUsage }: { includeUsage: boolean }) =>
    accounts.edit(uid, (account) => ({
      user: {
        id: account.id,
        firebaseUid: account.uid,
        email: account.email,
        displayName: account.displayName,
        photoURL: '',
      },
      entitlement: entitlement(account, includeUsage),
      managedProvider: managedProvider(account, gatewayUrl),
      onboarding: onboardingAnswer(account.onboarding),
    }));

  async function exchange(call: Call) {
    const { uid } = caller(call);
    const { idToken } = await call.json();
    if (idToken !== call.bearer) throw new Refusal(400, 'idToken is not the bearer token');
    // Usage is left out only for the exact text "false". A missing parameter includes it.
    return session(uid, { includeUsage: call.query.get('includeUsage') !== 'false' });
  }

  function prepareProvider(call: Call) {
    const { uid } = caller(call);
    const scope = call.header('X-Morlavex-Repair-Managed-Key');
    if (scope) {
      const recoveryId = call.header('X-Morlavex-Recovery-ID');
      // Done before the session is built, so that the answer shows the account after the repair.
      accounts.edit(uid, (account) => repairKey(account, scope, recoveryId));
    }
    return session(uid, { includeUsage: true });
  }

  async function answerAgreement(call: Call) {
    const { uid } = caller(call);
    const { accepted, policyVersion } = await call.json();
    // Checks the type instead of the truth of accepted, because false is a valid answer that must
    // be stored.
    if (typeof accepted !== 'boolean' || typeof policyVersion !== 'string' || !policyVersion) {
      throw new Refusal(400, 'accepted and policyVersion are required');
    }
    // One object is both stored and returned, so the client sees the same reviewedAt that the file
    // holds.
    const answer = { accepted, policyVersion, reviewedAt: new Date().toISOString() };
    accounts.edit(uid, (account) => {
      account.agentDataConsent = answer;
    });
    return answer;
  }

  async function saveProgress(call: Call) {
    const { uid } = caller(call);
    const update = await call.json();
    // The update and the answer share one edit, so the answer includes this update and no other
    // process can come in between. If recordProgress throws, nothing is written.
    return accounts.edit(uid, ({ onboarding }) => {
      recordProgress(onboarding, update);
      return { onboarding: onboardingAnswer(onboarding) };
    });
  }

  async function takeFeedback(call: Call) {
    caller(call);
    const { message, screenshots } = await call.json();
    // Noted before the check, so refused feedback leaves its notes too. Of the screenshots, only
    // the number is kept.
    Object.assign(call.notes, { message, screenshots: (screenshots as unknown[])?.length });
    if (typeof message !== 'string' || !message.trim()) {
      throw new Refusal(400, 'message is required');
    }
    return { success: true };
  }

  async function transcribe(call: Call) {
    caller(call);
    const form = await call.multipart();
    const recording = form.get('file');
    // A form field can be missing or plain text, so it must be shown to be a file before its size,
    // name and type are used.
    if (!(recording instanceof File) || !recording.size) {
      throw new Refusal(400, 'file is required');
    }
    // Takes "voice.webm", "voice.ogg" and "voice.m4a", and only with an audio type. A type with
    // parameters after it passes too, as just its start is compared.
    if (!/^voice\.(?:webm|ogg|m4a)$/.test(recording.name) || !/^audio\//.test(recording.type)) {
      throw new Refusal(400, 'file must be a recording of a known kind');
    }
    const durationSeconds = Number(form.get('durationSeconds') ?? 1);
    // Written as a negation so that NaN is refused as well: "abc" becomes NaN, which isn't above
    // 0. A missing field counts as 1.
    if (!(durationSeconds > 0)) throw new Refusal(400, 'durationSeconds must be above 0');
    Object.assign(call.notes, { type: recording.type, durationSeconds });
    return { text: 'This is the sandbox, which records your voice but understands no words.' };
  }

  async function reserveUsage(call: Call) {
    const { uid } = caller(call);
    const request = await call.json();
    const { id } = accounts.edit(uid, ({ reservations }) => reserve(reservations, request));
    return { reservationId: id };
  }

  function releaseUsage(call: Call) {
    const { uid } = caller(call);
    const id = call.params.id ?? '';
    // release gets only the caller's own reservations, so the id is looked up within that account.
    accounts.edit(uid, ({ reservations }) => release(reservations, id));
    return { released: true };
  }

  // Each key joins the HTTP method and the path. The part ":id" reaches releaseUsage as
  // call.params.id.
  return {
    routes: {
      'POST /auth/firebase/session': exchange,
      'POST /managed/provider/session': prepareProvider,
      'GET /me/entitlement': (call) => entitlement(caller(call), true),
      'GET /me/agent-data-consent': (call) =>
        caller(call).agentDataConsent ?? {
          accepted: false,
          policyVersion: POLICY_VERSION,
          reviewedAt: null,
        },
      'POST /me/agent-data-consent': answerAgreement,
      'POST /me/onboarding/progress': saveProgress,
      'POST /feedback': takeFeedback,
      'POST /managed/voice/transcriptions': transcribe,
      'POST /managed/usage/reservations': reserveUsage,
      'POST /managed/usage/reservations/:id/release': releaseUsage,
    },
  };
}

/**
 * Consent is left out entirely until the user has answered, unlike the consent route, which then
 * gives a default answer.
 */
const entitlement = (account: Account, includeUsage: boolean) => ({
  managedModels: MANAGED_MODELS,
  usageLimitsDisabled: false,
  ...(account.agentDataConsent ? { agentDataConsent: account.agentDataConsent } : {}),
  ...(includeUsage ? { usage: usageOf(account.reservations) } : {}),
});
