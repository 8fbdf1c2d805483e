import { Failure } from '../../../shared/failure.ts';
import { fieldsOf } from '../../../shared/fields.ts';

const listOf = (value: unknown): unknown[] =>
  Array.isArray(value) ? value : value === undefined || value === null ? [] : [value];

const textOf = (value: unknown) => (typeof value === 'string' ? value.trim() : '');

const outputOf = (result: unknown) => fieldsOf(fieldsOf(result).data ?? result);

/** Every result of a finished request, once. */
export function extractFalResultUrls(result: unknown): string[] {
  const { video, image, output, url, images, videos } = outputOf(result);
  const inner = fieldsOf(output);
  const media = [video, image, output, url]
    .concat(...[images, videos, inner.images, inner.videos].filter(Array.isArray))
    .map((one) => (typeof one === 'string' ? one : fieldsOf(one).url));
  return [...new Set(media)].filter((one) => typeof one === 'string' && one !== '') as string[];
}

/** What "Draft Enhance" needs to go on from a draft. */
export function extractFalDraftId(result: unknown): string | undefined {
  const { draft_cache: draft } = outputOf(result);
  const id = typeof draft === 'string' ? draft : fieldsOf(draft).url;
  return typeof id === 'string' && id ? id : undefined;
}

const firstText = (values: unknown[]) => values.map(textOf).find(Boolean);

export function extractFalErrorMessage(payload: unknown, fallback: string): string {
  const { detail, message, error, msg } = fieldsOf(payload);
  const details = listOf(detail).map((entry) => {
    const { msg, message, detail, type } = fieldsOf(entry);
    return textOf(entry) || firstText([msg, message, detail, type]);
  });
  return firstText([...details, message, error, msg]) ?? fallback;
}

/** The client's errors: an HTTP status, the answer's body and a message. */
interface FalError {
  status?: unknown;
  statusCode?: unknown;
  body?: unknown;
  providerError?: unknown;
  message?: unknown;
}

export const falErrorBody = (error: unknown) => {
  const { body, providerError } = fieldsOf(error) as FalError;
  return body ?? providerError;
};

const falErrorStatus = (error: unknown) => {
  const { statusCode, status } = fieldsOf(error) as FalError;
  return Number(statusCode ?? status) || undefined;
};

/** Why the service behind fal failed the request for good; nothing for any other failure. */
export function extractFalDownstreamFailure(error: unknown): string | undefined {
  for (const entry of listOf(fieldsOf(falErrorBody(error)).detail)) {
    const { type, msg, message, detail } = fieldsOf(entry);
    const text = textOf(entry) || [type, msg, message, detail].filter(Boolean).join(' ');
    if (!/downstream|service unavailable|gateway timeout/i.test(text)) continue;
    const reason = textOf(entry) || firstText([msg, message, detail]);
    if (reason) return reason;
    break;
  }
  if (falErrorStatus(error) !== 504) return undefined;
  return textOf((error as FalError).message) || 'Fal downstream service timed out';
}

/**
 * Why a finished request has no result. fal tells the refusals of a model, such as those of its
 * content check, only to whoever asks for the result.
 */
export function extractFalResultFailure(error: unknown): string | undefined {
  const downstream = extractFalDownstreamFailure(error);
  if (downstream || ![400, 422].includes(falErrorStatus(error) ?? 0)) return downstream;
  return extractFalErrorMessage(falErrorBody(error), '') || undefined;
}

/** Its words "task failed" keep the request from being left to recovery. */
export const createFalTerminalError = (error: unknown, message: string) =>
  new Failure(`Fal task failed: ${message}`, {
    statusCode: falErrorStatus(error) ?? 500,
    providerError: falErrorBody(error),
    cause: error,
  });
