/*
 * Turns whatever an image tool throws into a code and a sentence for people, and keeps the
 * original words apart for logs. `normalizeReveError` first collects the fields from the error or
 * from the payload inside it, then hands them to `describe`, which picks the code and the sentence
 * by the first check that fits. `createReveError` wraps the same result in a `Failure` that can be
 * thrown.
 */
import { isAllowanceUsedUp, MANAGED_ALLOWANCE_REACHED } from './browser-safe-error.ts';
import { Failure } from './failure.ts';
import { type Fields, fieldsOf, filledTextOf, numberOf, textOf } from './fields.ts';

/** The error codes of the AI image tools. */
export const REVE_ERROR_CODES = Object.freeze({
  MONTHLY_LIMIT_REACHED: 'REVE_MONTHLY_LIMIT_REACHED',
  AUTH_REQUIRED: 'REVE_AUTH_REQUIRED',
  POLICY_REJECTED: 'REVE_POLICY_REJECTED',
  NETWORK_ERROR: 'REVE_NETWORK_ERROR',
  TEMPORARILY_UNAVAILABLE: 'REVE_TEMPORARILY_UNAVAILABLE',
  INVALID_OUTPUT: 'REVE_INVALID_OUTPUT',
  FAILED: 'REVE_OPERATION_FAILED',
});

export const POLICY_SENTENCE =
  'The image provider rejected this image or prompt because it may violate provider policy. Try a different image or prompt.';

export interface ReveError {
  code: string;
  /** A message that can be shown to people. */
  message: string;
  statusCode?: number;
  requestId?: string;
  /** The time when the monthly allowance is renewed. */
  resetAt?: string;
  /**
   * The limit as it was reported; the fallback of 40 appears in the message but not here.
   */
  limit?: number;
  /** The original message, only for logs. */
  technicalMessage: string;
  details: unknown;
}

interface Options {
  /** The id of the request that failed. */
  requestId?: string;
}

const USUAL_LIMIT = 40;
/** The codes of an account whose access to the managed models has ended, or isn't there yet. */
const SIGN_IN_ENDED = 'REAUTHENTICATION_REQUIRED';
const NO_ACCESS_YET = 'MANAGED_PROVIDER_UNAVAILABLE';
/**
 * These are compared as they stand, in capitals, whereas the codes of lost connections are matched
 * in any case.
 */
const NO_ROOM = ['ENOSPC', 'EDQUOT'];
const LOST_CONNECTIONS = ['ECONNREFUSED', 'ECONNRESET', 'ENETUNREACH', 'ENOTFOUND', 'ETIMEDOUT'];

/** Turns any failure of an image tool into a code and a message that can be shown. */
export function normalizeReveError(error: unknown, { requestId }: Options = {}): ReveError {
  const own = fieldsOf(error);
  // The first of the three that is neither null nor undefined is used alone: if `payload` lacks a
  // code, `details` isn't searched for one.
  const payload = fieldsOf(own.payload ?? own.details ?? own.error);
  const statusCode = numberOf(own.statusCode) ?? numberOf(payload.statusCode);
  // An error without any code starts as a general failure; its status, type or text can still lead
  // `describe` to a more exact answer.
  const code = filledTextOf(own.code) ?? filledTextOf(payload.code) ?? REVE_ERROR_CODES.FAILED;
  const resetAt = filledTextOf(own.resetAt) ?? filledTextOf(payload.resetAt);
  const limit = numberOf(own.limit) ?? numberOf(payload.limit);
  const technicalMessage = technicalMessageOf(error, payload);
  // The code comes from `describe`, which may replace the one found above: status 401 with code
  // 'OTHER' is returned as 'REVE_AUTH_REQUIRED'.
  return {
    ...describe({
      code,
      statusCode,
      resetAt,
      limit,
      technicalMessage,
      isLost: isLost(error, code),
    }),
    statusCode,
    resetAt,
    limit,
    requestId: requestId ?? filledTextOf(own.requestId) ?? filledTextOf(payload.requestId),
    technicalMessage,
    details: own.details ?? own.payload,
  };
}

/**
 * The message for people becomes the message of the error, and the original one travels along as
 * `technicalMessage`.
 */
export function createReveError(error: unknown, options?: Options) {
  const { message, ...fields } = normalizeReveError(error, options);
  return Object.assign(new Failure(message, fields), { name: 'ReveOperationError' });
}

/**
 * An error for the place where a tool fails. Its message is only logged; `normalizeReveError` adds
 * the one for people.
 */
export const createReveSourceError = (code: string, message: string, fields: Fields = {}) =>
  new Failure(message, { ...fields, code });

interface Trouble
  extends Pick<ReveError, 'code' | 'statusCode' | 'resetAt' | 'limit' | 'technicalMessage'> {
  isLost: boolean;
}

/**
 * The order of the checks matters, since one failure can fit several. Code 'REVE_POLICY_REJECTED'
 * with status 500 gets the policy sentence, because the check for 500 and above comes later.
 */
function describe(trouble: Trouble): Pick<ReveError, 'code' | 'message'> {
  const { code, statusCode = 0, isLost, technicalMessage } = trouble;
  const codes = REVE_ERROR_CODES;
  if (code === codes.MONTHLY_LIMIT_REACHED) return { code, message: describeLimit(trouble) };
  // This recognises the limit by the provider's own text, such as 'Max budget: 5'. The code is
  // passed on unchanged, so callers can't tell this case by the code.
  if (isAllowanceUsedUp(technicalMessage, statusCode)) {
    return { code, message: MANAGED_ALLOWANCE_REACHED };
  }
  if (NO_ROOM.includes(code)) {
    return {
      code,
      message:
        'There is no room to keep the picture, so nothing was ordered. Free some space and try again.',
    };
  }
  if (code === codes.POLICY_REJECTED) {
    return { code, message: POLICY_SENTENCE };
  }
  if (code === codes.INVALID_OUTPUT) {
    return {
      code,
      message:
        'The image provider completed the operation but did not return a usable image. Try again.',
    };
  }
  // Different signs of an ended session leave here under one code, so callers need to know just
  // that one.
  if (statusCode === 401 || [codes.AUTH_REQUIRED, SIGN_IN_ENDED].includes(code)) {
    return {
      code: codes.AUTH_REQUIRED,
      message: 'Your session has expired. Sign in again to use AI image tools.',
    };
  }
  if (isLost || code === codes.NETWORK_ERROR) {
    return {
      code: codes.NETWORK_ERROR,
      message: "Couldn't reach the image provider. Check your connection and try again.",
    };
  }
  if (statusCode >= 500 || [codes.TEMPORARILY_UNAVAILABLE, NO_ACCESS_YET].includes(code)) {
    return {
      code: codes.TEMPORARILY_UNAVAILABLE,
      message: 'AI image tools are temporarily unavailable. Try again shortly.',
    };
  }
  // A 429 changes the sentence but not the code.
  return {
    code,
    message:
      statusCode === 429
        ? 'The image provider is receiving too many requests. Try again shortly.'
        : "The image provider couldn't complete this operation. Try again.",
  };
}

/**
 * A missing, zero or negative limit is told as 40.
 */
function describeLimit({ limit = 0, resetAt = '' }: Trouble) {
  const used = `You've used all ${limit > 0 ? limit : USUAL_LIMIT} AI image operations for this month.`;
  // An empty or unreadable time gives an invalid date, and `format` would throw on that, hence the
  // check before it.
  const reset = new Date(resetAt);
  if (Number.isNaN(reset.getTime())) return used;
  const date = new Intl.DateTimeFormat(undefined, { dateStyle: 'medium', timeStyle: 'short' });
  return `${used} Your allowance resets on ${date.format(reset)}.`;
}

/** Whether the connection failed. `fetch` reports that as a `TypeError`. */
const isLost = (error: unknown, code: string) =>
  error instanceof TypeError || LOST_CONNECTIONS.includes(code.toUpperCase());

/**
 * An `Error` gives its own message, even an empty one. For other values an empty text counts as
 * missing, and the next source is tried.
 */
function technicalMessageOf(error: unknown, payload: Fields) {
  if (error instanceof Error) return error.message;
  return textOf(error) || textOf(payload.error) || 'AI image operation failed';
}
