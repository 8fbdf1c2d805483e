import { fieldsOf } from '../../../shared/fields.ts';
import { isProviderKeyName } from '../../app-locals.ts';
import type { GenerationSettings } from '../providers/provider.ts';

const textOf = (value: unknown) => (typeof value === 'string' ? value.trim() : '');

/** "INVALID_ARGUMENT" tells a user nothing that the sentence beside it doesn't. */
const isMachineReadableProviderCode = (text: string) => /^[a-z_]{1,40}$/i.test(text);

/** What a provider's own error says, as one text. */
export function extractProviderErrorMessage(payload: unknown) {
  const outer = fieldsOf(payload);
  const inner = outer.error && typeof outer.error === 'object' ? fieldsOf(outer.error) : outer;
  const texts = [inner.message, inner.code, inner.status, outer.message].map(textOf);
  const [primary = '', ...others] = texts.filter(Boolean);
  const further = others.filter(
    (text) => !isMachineReadableProviderCode(text) && !primary.includes(text),
  );
  return [primary, ...new Set(further)].join(' ') || undefined;
}

export function getUserFacingGenerationError(error: unknown, fallback: string) {
  const { message, statusCode, providerError } = fieldsOf(error);
  const text = textOf(message);
  if (text && Number.isInteger(statusCode)) return text;
  return extractProviderErrorMessage(providerError) ?? (text || fallback);
}

const FINAL_STATES = 'failed error cancelled canceled expired rejected blocked'.split(' ');
const REFUSAL =
  /unauthori[sz]ed|forbidden|api key|authentication|payment|billing|insufficient (credit|balance)|quota|validation|invalid_input|invalid_argument|invalid (key|request)|unsupported|malformed|content policy|safety policy|moderation|filtered/;
const TASK_OVER =
  /(task|generation|operation) (has )?(failed|cancell?ed|expired|rejected)(?!tasktimeout)/;
const BROKEN_CONNECTION =
  /time ?out|timed ?out|econnreset|econnaborted|econnrefused|etimedout|enotfound|eai_again|und_err_connect_timeout|und_err_socket|socket hang up|connection reset|network error|fetch failed|terminated/;

/**
 * Whether the connection or the provider's server broke, rather than the task: then the provider may
 * still finish it.
 */
export function isPassingFailure(error: unknown, providerState = '') {
  const { message, code, name, statusCode, httpStatus, status, response, cause, providerError } =
    fieldsOf(error);
  const [inner, refusal] = [fieldsOf(cause), fieldsOf(providerError)];
  const text = [
    ...[message, code, inner.message, inner.code],
    ...[refusal.message, refusal.code, refusal.status, providerState],
  ]
    .filter(Boolean)
    .join(' ')
    .toLowerCase();

  const statuses = [statusCode, httpStatus, status, fieldsOf(response).status, inner.statusCode];
  // Too many questions about a task say nothing about the task.
  if (statuses.includes(429)) return true;

  const state = providerState || String(refusal.status ?? '');
  if (FINAL_STATES.includes(state.toLowerCase())) return false;
  if (REFUSAL.test(text) && !text.includes('invalid json')) return false;
  if (TASK_OVER.test(text)) return false;

  const furtherStatuses = [refusal.httpStatus, refusal.status];
  const isServerError = (value: unknown) =>
    typeof value === 'number' && value >= 500 && value < 600;
  if ([...statuses, ...furtherStatuses].some(isServerError) || /\b5\d\d\b/.test(text)) return true;
  return /^(abort|timeout)error$/i.test(textOf(name)) || BROKEN_CONNECTION.test(text);
}

/** Takes the credentials out of everything that is logged, answered or stored about a run. */
export function createKeyRemover(settings: GenerationSettings, credential?: string) {
  const keys = Object.entries(settings).map(([name, value]) => isProviderKeyName(name) && value);
  // A few letters would be found in every other word.
  const secrets = [credential, ...keys]
    .map((key) => (key || '').trim())
    .filter((key) => key.length > 5);
  const removeFrom = (text: string) =>
    secrets.reduce((rest, secret) => rest.replaceAll(secret, '[redacted]'), text);

  return {
    fromText: removeFrom,
    /** A copy as plain data; nothing for a value that has no such copy. */
    fromValue(value: unknown): unknown {
      if (value === undefined || value === null) return undefined;
      try {
        return JSON.parse(removeFrom(JSON.stringify(value)));
      } catch {
        return undefined;
      }
    },
  };
}

/** An error's text for the log. Its other fields may hold the request, and with it the credentials. */
export function describeForLog(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  const cause = error.cause ? `\nCaused by: ${describeForLog(error.cause)}` : '';
  return `${error.stack ?? error.message}${cause}`;
}
