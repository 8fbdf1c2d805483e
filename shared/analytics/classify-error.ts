/*
 * Reduces errors of differing shapes to a class, a code, an HTTP status and a short reason. The
 * first filled field of each group is used, then `classOf` weighs status, code and wording.
 */
import { redactSensitiveText, toText } from './redact.ts';

interface GenerationError {
  statusCode?: unknown;
  httpStatus?: unknown;
  status?: unknown;
  code?: unknown;
  errorCode?: unknown;
  message?: unknown;
  errorMessage?: unknown;
  detail?: unknown;
}

/**
 * These patterns are in lower case because they are tested against lowered text.
 */
const USER_WORDS =
  /budget|allowance|rate limit|too many requests|unauthori[sz]ed|forbidden|invalid api key|content policy|safety|moderation|invalid (input|argument|request)/;
const OUR_WORDS = /morlavex|generation service is temporarily unavailable/;
const PROVIDER_WORDS = /provider|fal|kie|kling|pika|runware|vertex|openai|litellm/;

/**
 * Describes a failed generation: who caused it (the user, Morlavex or the provider), and the reason
 * without private data.
 */
export function classifyGenerationError(
  error: GenerationError | null | undefined = {},
  fallback = 'Generation failed',
) {
  // The default parameter covers only undefined, so null is caught here.
  const { statusCode, httpStatus, status, code, errorCode, message, errorMessage, detail } =
    error ?? {};
  // Text that isn't a number becomes 0, which stands for no status.
  const http = Number(toText(statusCode || httpStatus || status)) || 0;
  const name = toText(code || errorCode).trim();
  const reason = redactSensitiveText(message || errorMessage || detail || fallback).slice(0, 320);
  return {
    error_class: classOf(http, name, `${name} ${reason}`.toLowerCase()),
    error_code: name.slice(0, 80),
    ...(http !== 0 && { http_status: http }),
    error_message: reason.slice(0, 256) || fallback,
  };
}

/**
 * The order decides: a 429 with a "MANAGED_" code is the user's, while a 500 with that code is
 * caught before the provider check.
 */
function classOf(http: number, code: string, words: string) {
  if (USER_WORDS.test(words) || [401, 403, 429].includes(http)) return 'user';
  if (/^(MANAGED|REVE)_/.test(code) || OUR_WORDS.test(words)) return 'morlavex';
  if (http >= 500 || PROVIDER_WORDS.test(words)) return 'provider';
  return http >= 400 ? 'user' : 'unknown';
}
