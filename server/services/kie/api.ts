import type { FormData } from 'undici';
import { Failure } from '../../../shared/failure.ts';
import { asObject, type Fields, fieldsOf, numberOf, textOf } from '../../../shared/fields.ts';
import { withoutTrailingSlashes } from '../../../shared/without-trailing-slashes.ts';
import { askService, previewOf } from '../providers/ask-service.ts';

const addressFrom = (setting: string, otherwise: string) =>
  withoutTrailingSlashes(process.env[setting] || otherwise);

export const kieAddress = (path: string) =>
  addressFrom('MORLAVEX_KIE_API_URL', 'https://api.kie.ai') + path;

/** The address of the host that takes file uploads. */
export const kieUploadAddress = (path: string) =>
  addressFrom('MORLAVEX_KIE_UPLOAD_URL', 'https://kieai.redpandaai.co') + path;

export interface KieAnswer {
  /** Kie's own status code. It can report a failure even when the HTTP status is 200. */
  code: unknown;
  data: unknown;
  /** Kie's message. */
  reason: string;
  /**
   * The status of a failure, from the code or else from the HTTP status; undefined for a success.
   */
  statusCode?: number;
  retryAfterMs?: number;
  /** Whether the HTTP status is that of a success, so that Kie itself has answered. */
  isKiesOwn: boolean;
  raw: Fields;
}

interface Question {
  apiKey: string;
  /** The request's body. With one, the request is a POST. */
  body?: object | FormData;
  signal?: AbortSignal;
}

/** Kie refuses with this code, although as a status it would mean that the server failed. */
const FEATURE_DISABLED = 505;

export async function askKie(address: string, question: Question): Promise<KieAnswer> {
  const {
    ok,
    statusCode: status,
    retryAfterMs,
    text,
    json,
  } = await askService(address, {
    headers: { Authorization: `Bearer ${question.apiKey}` },
    ...question,
  });
  const raw = asObject(json);
  if (!raw) {
    const preview = previewOf(text) || '(empty body)';
    throw new Failure(`Kie returned non-JSON response (HTTP ${status}): ${preview}`, {
      statusCode: ok ? 502 : status,
      httpStatus: status,
      retryAfterMs,
    });
  }
  const { code, data, msg, message } = raw;
  const isError = Number(code) >= 400 && Number(code) < 600;
  const ownStatus = code === FEATURE_DISABLED ? 403 : Number(code);
  return {
    code,
    data,
    raw,
    isKiesOwn: ok,
    retryAfterMs,
    reason: textOf(msg) || textOf(message),
    statusCode: isError ? ownStatus : ok ? undefined : status,
  };
}

/** The error for an answer that is a refusal. */
export const refusalOf = (
  { reason, statusCode, retryAfterMs, isKiesOwn }: KieAnswer,
  what: string,
  otherwise: string,
) =>
  new Failure(`${what}: ${reason || otherwise}`, {
    statusCode,
    retryAfterMs,
    ...(reason && { providerError: { message: reason } }),
    // A refused order has no task that could cost anything.
    isFree: isKiesOwn,
  });

/** The remaining credits. Kie answers only for a valid key, so this also checks the key. */
export async function readKieCredits(apiKey: string) {
  const { code, data, reason, statusCode, raw } = await askKie(kieAddress('/api/v1/chat/credit'), {
    apiKey,
    signal: AbortSignal.timeout(30_000),
  });
  const isUnauthorized = /unauthor/i.test(reason);
  if (!isUnauthorized && !statusCode && [undefined, null, 200].includes(code as number)) {
    return numberOf(data) ?? null;
  }
  const status = isUnauthorized ? 401 : (statusCode ?? 400);
  const isRefused = status === 401 || status === 403;
  throw new Failure(reason || (isRefused ? 'Invalid Kie API key' : `HTTP ${status}`), {
    statusCode: status,
    providerError: raw,
  });
}

export const taskIdOf = ({ data }: KieAnswer) => textOf(fieldsOf(data).taskId);
