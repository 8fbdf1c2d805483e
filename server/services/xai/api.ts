import { Failure } from '../../../shared/failure.ts';
import { joinSentences } from '../../../shared/failure-text.ts';
import { asObject, fieldsOf } from '../../../shared/fields.ts';
import {
  type OrderWatch,
  paidRequest,
  type Upload,
} from '../../../shared/services/paid-request.ts';
import { askService, previewOf } from '../providers/ask-service.ts';
import { requireSafeAddress } from '../xai-oauth/endpoints.ts';

export const xaiAddress = (path: string) =>
  requireSafeAddress(process.env.MORLAVEX_XAI_API_URL || 'https://api.x.ai/v1') + path;

interface Question extends OrderWatch {
  apiKey: string;
  /** The beginning of the error message, such as "xAI video status". */
  label: string;
  /**
   * The request's body. With one, the request is a POST that may cost money, so it is sent only
   * once.
   */
  body?: object;
  signal?: AbortSignal;
}

export interface XaiAnswer {
  error?: string | { message?: string };
  message?: string;
  detail?: string;
  [field: string]: unknown;
}

export const askXai = (path: string, question: Question) =>
  question.body
    ? paidRequest('xAI', (upload) => ask(path, question, upload), question)
    : ask(path, question);

async function ask(
  path: string,
  { apiKey, label, body, signal }: Question,
  upload?: Upload,
): Promise<XaiAnswer> {
  const { ok, text, json, ...answered } = await askService(xaiAddress(path), {
    apiKey,
    body,
    signal,
    upload,
    headers: { Accept: 'application/json', Authorization: `Bearer ${apiKey}` },
  });
  const answer: XaiAnswer | undefined = asObject(json);
  if (ok && answer) return answer;
  // An unreadable answer counts as a server error, after which the task may still finish.
  const statusCode = ok ? 502 : answered.statusCode;
  const fail = (reason: string) =>
    new Failure(`${label} failed: ${reason}`, { ...answered, statusCode });
  if (!answer) throw fail([`HTTP ${statusCode}`, previewOf(text)].filter(Boolean).join(': '));
  const said = reasonIn(answer) || answer.detail || `HTTP ${statusCode}`;
  const isCharged = Number(fieldsOf(answer.usage).cost_in_usd_ticks) > 0;
  const reason = isCharged ? joinSentences(said, 'xAI charges for it.') : said;
  throw Object.assign(fail(reason), { providerError: { message: reason, type: answer.code } });
}

/** The reason that xAI gives for a failure, if any. */
export const reasonIn = ({ error, message }: XaiAnswer) =>
  (typeof error === 'string' ? error : error?.message) || message;
