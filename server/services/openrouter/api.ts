import { Failure } from '../../../shared/failure.ts';
import { asObject, type Fields, fieldsOf, textOf } from '../../../shared/fields.ts';
import { withoutTrailingSlashes } from '../../../shared/without-trailing-slashes.ts';
import { retryAfterOf } from '../../utils/http.ts';
import { fetchPatiently } from '../../utils/patient-fetch.ts';
import { type OrderWatch, paidRequest } from '../providers/paid-request.ts';

export const openRouterAddress = (path: string) =>
  withoutTrailingSlashes(
    process.env.MORLAVEX_OPENROUTER_API_URL || 'https://openrouter.ai/api/v1',
  ) + path;

interface Question extends OrderWatch {
  apiKey: string;
  /** Begins the message of a refusal: "OpenRouter video status". */
  label: string;
  /** Sent with POST, once: it may cost the user money. */
  body?: object;
}

export const askOpenRouter = (address: string, question: Question) =>
  question.body
    ? paidRequest('OpenRouter', () => ask(address, question), question)
    : ask(address, question);

async function ask(address: string, { apiKey, label, body }: Question): Promise<Fields> {
  const response = await fetchPatiently(address, {
    method: body ? 'POST' : 'GET',
    headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${apiKey}` },
    body: body && JSON.stringify(body),
  });
  // An error may quote the request, and its text is shown and logged.
  const answer = parse((await response.text()).replaceAll(apiKey, '[redacted]'));
  const { ok, status: statusCode } = response;
  if (ok && !answer && body) {
    throw new Failure(`${label} returned an answer that can't be read.`, { statusCode: 502 });
  }
  if (ok) return answer ?? {};
  throw new Failure(`${label} failed: ${(answer && reasonIn(answer)) || `HTTP ${statusCode}`}`, {
    ...{ statusCode, retryAfterMs: retryAfterOf(response) },
    ...(answer && { providerError: answer.error ?? answer }),
  });
}

export const reasonIn = ({ error, message, detail }: Fields) =>
  [error, fieldsOf(error).message, message, detail].map(textOf).find(Boolean);

function parse(text: string): Fields | undefined {
  try {
    return asObject(JSON.parse(text));
  } catch {
    return undefined;
  }
}

/** What a run has cost, where OpenRouter says so. */
export function costOf({ usage }: Fields) {
  const { cost } = fieldsOf(usage);
  return typeof cost === 'number' && Number.isFinite(cost) ? cost : undefined;
}
