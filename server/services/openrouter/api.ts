import { Failure } from '../../../shared/failure.ts';
import { asObject, type Fields, fieldsOf, numberOf, textOf } from '../../../shared/fields.ts';
import { parseJson } from '../../../shared/parse-json.ts';
import {
  type OrderWatch,
  paidRequest,
  type Upload,
} from '../../../shared/services/paid-request.ts';
import { isAboutAccount, SERVICE_UNAVAILABLE } from '../../../shared/services/refusals.ts';
import { withoutTrailingSlashes } from '../../../shared/without-trailing-slashes.ts';
import { askService } from '../providers/ask-service.ts';

export const openRouterAddress = (path: string) =>
  withoutTrailingSlashes(
    process.env.MORLAVEX_OPENROUTER_API_URL || 'https://openrouter.ai/api/v1',
  ) + path;

interface Question extends OrderWatch {
  apiKey: string;
  /** The beginning of the error message, such as "OpenRouter video status". */
  label: string;
  /**
   * The request's body. With one, the request is a POST that may cost money, so it is sent only
   * once.
   */
  body?: object;
}

export const askOpenRouter = (address: string, question: Question) =>
  question.body
    ? paidRequest('OpenRouter', (upload) => ask(address, question, upload), question)
    : ask(address, question);

async function ask(
  address: string,
  { apiKey, label, body }: Question,
  upload?: Upload,
): Promise<Fields> {
  const { ok, statusCode, retryAfterMs, json } = await askService(address, {
    apiKey,
    body,
    upload,
    headers: { Authorization: `Bearer ${apiKey}` },
  });
  const answer = asObject(json);
  if (ok && !answer && body) {
    throw new Failure(`${label} returned an answer that can't be read.`, { statusCode: 502 });
  }
  const error = asObject(answer?.error);
  // A refused order may be answered with the status of a success, and its real one in the error.
  const isRefused = !ok || (body && error);
  if (!isRefused) return answer ?? {};
  if (concernsOwnAccount(error)) {
    throw new Failure(`${label} failed: The provider of this model has no room for more orders.`, {
      statusCode: 503,
      code: SERVICE_UNAVAILABLE,
      retryAfterMs,
      isFree: true,
    });
  }
  const reason = answer && reasonIn(answer);
  throw new Failure(`${label} failed: ${reason || `HTTP ${statusCode}`}`, {
    statusCode: ok ? (numberOf(error?.code) ?? 502) : statusCode,
    retryAfterMs,
    ...(answer && { providerError: error ? { ...error, message: reason } : answer }),
    // OpenRouter charges only for results.
    isFree: numberOf(error?.code) !== undefined,
  });
}

/** Whether a provider has refused the account of OpenRouter itself, and not that of the person. */
function concernsOwnAccount(error: Fields | undefined) {
  const { raw, is_byok } = fieldsOf(error?.metadata);
  return is_byok === false && isAboutAccount({ providerError: { raw } });
}

export function reasonIn({ error, message, detail }: Fields): string | undefined {
  const { metadata } = fieldsOf(error);
  // The words of the provider behind OpenRouter, whose own are "Provider returned error".
  const raw = textOf(fieldsOf(metadata).raw);
  const inner = asObject(parseJson(raw));
  return (
    (inner && reasonIn(inner)) ??
    [raw, error, fieldsOf(error).message, message, detail].map(textOf).find(Boolean)
  );
}

/** The cost of a run; undefined when OpenRouter doesn't report it. */
export const costOf = ({ usage }: Fields) => numberOf(fieldsOf(usage).cost);
