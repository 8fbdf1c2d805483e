import type { Failure } from '../../../shared/failure.ts';
import { fieldsOf, textOf } from '../../../shared/fields.ts';
import { isPassingTrouble, taskEnded } from '../../../shared/services/follow-task.ts';
import type { ProviderTaskRecord } from '../providers/provider-adapter.ts';

const listOf = (value: unknown): unknown[] =>
  Array.isArray(value) ? value : value === undefined || value === null ? [] : [value];

const outputOf = (result: unknown) => fieldsOf(fieldsOf(result).data ?? result);

/** The addresses of all results of a finished request, without duplicates. */
export function extractFalResultUrls(result: unknown): string[] {
  const { video, image, output, url, images, videos } = outputOf(result);
  const inner = fieldsOf(output);
  const media = [video, image, output, url]
    .concat(...[images, videos, inner.images, inner.videos].filter(Array.isArray))
    .map((one) => (typeof one === 'string' ? one : fieldsOf(one).url));
  return [...new Set(media)].filter((one) => typeof one === 'string' && one !== '') as string[];
}

/** The id of a draft, which "Draft Enhance" needs to make the final video. */
export function extractFalDraftId(result: unknown): string | undefined {
  const { draft_cache: draft } = outputOf(result);
  const id = typeof draft === 'string' ? draft : fieldsOf(draft).url;
  return typeof id === 'string' && id ? id : undefined;
}

const firstText = (values: unknown[]) => values.map(textOf).find(Boolean);

/** Puts the field's name into sentences that leave it out, such as "Input should be less than 15". */
const withFieldName = (text: string, loc: unknown) => {
  const field = textOf(listOf(loc).at(-1)).replaceAll('_', ' ');
  const name = field.charAt(0).toUpperCase() + field.slice(1);
  return name ? text.replace(/^(?:input|string|list|field)(?= (?:should|required))/i, name) : text;
};

export function extractFalErrorMessage(payload: unknown, fallback: string): string {
  const { detail, message, error, msg } = fieldsOf(payload);
  const details = listOf(detail).map((entry) => {
    const { msg, message, detail, type, loc } = fieldsOf(entry);
    return textOf(entry) || withFieldName(firstText([msg, message, detail, type]) ?? '', loc);
  });
  return firstText([...details, message, error, msg]) ?? fallback;
}

/**
 * The reason for which the provider behind fal rejected the request for good; undefined for other
 * failures.
 */
export function extractFalDownstreamFailure({ providerError }: Failure): string | undefined {
  for (const entry of listOf(fieldsOf(providerError).detail)) {
    const { type, msg, message, detail } = fieldsOf(entry);
    const text = textOf(entry) || [type, msg, message, detail].filter(Boolean).join(' ');
    if (!/downstream|service unavailable|gateway timeout/i.test(text)) continue;
    const reason = textOf(entry) || firstText([msg, message, detail]);
    if (reason) return reason;
    break;
  }
  return undefined;
}

/**
 * The reason why a finished request has no result; undefined when the result may still be
 * available. fal reports a model's refusal, such as that of its content check, only when the result
 * is fetched. An error without a type or a detail comes from the gateway and may pass.
 */
export function extractFalResultFailure(error: unknown): string | undefined {
  const failure = error as Failure;
  const { statusCode = 0, providerError } = failure;
  const { error_type, detail } = fieldsOf(providerError);
  const type =
    error_type ??
    listOf(detail)
      .map((entry) => fieldsOf(entry).type)
      .find(Boolean);
  const isGatewaysOwn = typeof detail !== 'object' && !/downstream/i.test(`${detail}`);
  if (isGatewaysOwn && /still in progress/i.test(`${detail}`)) return undefined;
  if (!type && isGatewaysOwn && isPassingTrouble(statusCode)) return undefined;
  const downstream = extractFalDownstreamFailure(failure);
  if (downstream) return downstream;
  const isFinal = type || [400, 422].includes(statusCode);
  return isFinal ? extractFalErrorMessage(providerError, 'The request failed') : undefined;
}

/** The error for a task that has failed for good, with fal's own message. */
export const createFalTerminalError = ({
  errorMessage = '',
  statusCode = 500,
  raw: providerError,
}: ProviderTaskRecord) =>
  taskEnded(`Fal task failed: ${errorMessage}`, {
    statusCode,
    providerError: { ...fieldsOf(providerError), message: errorMessage },
  });
