import { Failure } from '../../../shared/failure.ts';
import { asObject, type Fields, fieldsOf, listOf, textOf } from '../../../shared/fields.ts';
import { delayIn } from '../../../shared/services/answer-words.ts';
import type { Upload } from '../../../shared/services/provider-status.ts';
import { withoutTrailingSlashes } from '../../../shared/without-trailing-slashes.ts';
import { askService, lookTimeout } from '../providers/ask-service.ts';

const runwareAddress = () =>
  withoutTrailingSlashes(process.env.MORLAVEX_RUNWARE_API_URL || 'https://api.runware.ai/v1');

export interface RunwareTask {
  taskType: string;
  taskUUID?: string;
  [field: string]: unknown;
}

export interface RunwareAnswer {
  /** The results. Each contains the id of its task. */
  items: Fields[];
  errors: Fields[];
  statusCode: number;
  retryAfterMs?: number;
}

/** Sends one task. Runware's refusals are in `errors`, whatever the HTTP status. */
export async function askRunware(
  task: RunwareTask,
  apiKey: string,
  label: string,
  upload?: Upload,
): Promise<RunwareAnswer> {
  const isOrder = task.taskType.endsWith('Inference');
  const { ok, statusCode, retryAfterMs, json } = await askService(runwareAddress(), {
    apiKey,
    body: [task],
    upload,
    signal: isOrder ? undefined : lookTimeout(),
    headers: { Authorization: `Bearer ${apiKey}` },
  });
  const answer = Array.isArray(json) ? json : asObject(json);
  if (!answer) {
    throw new Failure(`${label} returned a non-JSON response (HTTP ${statusCode})`, {
      statusCode: ok ? 502 : statusCode,
      httpStatus: statusCode,
    });
  }
  const { data, error, errors = error } = fieldsOf(answer);
  const items = listOf(Array.isArray(answer) ? answer : data).map(fieldsOf);
  const given = errors === undefined ? [] : [errors].flat().map(toError);
  const silent = { message: `HTTP ${statusCode}` };
  return { items, statusCode, retryAfterMs, errors: ok || given.length > 0 ? given : [silent] };
}

const toError = (error: unknown): Fields => asObject(error) ?? { message: textOf(error) };

/** The error of this task, or else the first one that names no task. */
export const errorOf = ({ errors }: RunwareAnswer, taskUUID?: string) =>
  errors.find((error) => error.taskUUID === taskUUID) ?? errors[0];

/** The reason that an error gives. In a failed result it is in the inner field `error`. */
export const reasonOf = (item: Fields, otherwise: string) =>
  [item.message, fieldsOf(item.error).message, item.detail, item.code].map(textOf).find(Boolean) ??
  otherwise;

const codeOf = ({ code }: Fields) => textOf(code).toLowerCase();

export function statusOf(item: Fields, httpStatus?: number) {
  const own = Number(item.statusCode ?? item.httpStatus ?? item.status);
  if (Number.isInteger(own) && own >= 400 && own < 600) return own;
  return /payment|credit|balance/.test(codeOf(item)) ? 402 : httpStatus;
}

/** Whether Runware's own machines were too slow. The task may still finish. */
export const isRecoverableRunwareTimeout = (error: Fields, statusCode?: number) =>
  codeOf(error) === 'failedtasktimeout' ||
  statusCode === 504 ||
  /network.*time\s*d?\s*out/i.test(textOf(error.message));

/** Whether the task already exists, because an earlier attempt has arrived after all. */
export const isKnownTask = (error: Fields) => codeOf(error) === 'conflicttaskuuid';

/** Whether Runware doesn't know the task, because it never arrived or is too old. */
export const isUnknownTask = (error: Fields) => /not.?found/.test(codeOf(error));

/** The pause until other orders are done for which Runware has reserved the credit. */
const OTHERS_DONE_MS = 30_000;

export function refusalOf(answer: RunwareAnswer, error: Fields, label: string) {
  const message = reasonOf(error, 'Unknown provider error');
  const status = statusOf(error, answer.statusCode);
  return new Failure(`${label} failed: ${message}`, {
    statusCode: status === 200 ? undefined : status,
    retryAfterMs:
      answer.retryAfterMs ||
      delayIn(error) ||
      (codeOf(error).startsWith('concurrentrequest') ? OTHERS_DONE_MS : 0),
    providerError: {
      provider: 'runware',
      code: error.code,
      status,
      message,
      // What the maker of the model has answered.
      responseContent: error.responseContent,
    },
  });
}
