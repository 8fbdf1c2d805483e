/*
 * Submits jobs to Pika and turns its answers about them into task records. Submitting returns the
 * raw answer, which readPikaJob can interpret just like the answer to a later status request. A
 * finished job is searched for result addresses, and its content is requested separately only if
 * the job names none. Failed jobs become records with an error, while a finished job without a
 * result throws.
 */
import { randomUUID } from 'node:crypto';
import { Failure } from '../../../shared/failure.ts';
import { type Fields, fieldsOf, listOf, textOf } from '../../../shared/fields.ts';
import { finishedWithoutResult, saysNothingIsThere } from '../../../shared/services/follow-task.ts';
import {
  type OrderWatch,
  paidRequest,
  requireOrdered,
} from '../../../shared/services/paid-request.ts';
import type { GeneratedMedia, ProviderTaskRecord } from '../providers/provider-adapter.ts';
import { askPika, isPikaAddress, isPikaRefusal, keyHeaders, mapPikaFailure, urlOf } from './api.ts';

interface Submission extends OrderWatch {
  operationPath: string;
  input: Fields;
  apiKey: string;
}

/** Submits a paid job. */
export async function submitPikaJob({ operationPath, input, apiKey, ...watch }: Submission) {
  // The idempotency key is made once per submission and outside the callback, so the callback
  // would send the same key each time it is called.
  const order = {
    apiKey,
    label: 'Pika submit',
    body: input,
    headers: { 'Idempotency-Key': randomUUID() },
  };
  const answer = await paidRequest(
    'Pika',
    () =>
      askPika(`/${operationPath}`, order).catch((failure) => {
        // This refusal has the HTTP status of a lost answer. It is returned here, so that it doesn't
        // count as one.
        if (isPikaRefusal(failure)) return failure as Failure;
        throw failure;
      }),
    watch,
  );
  // The refusal returned by the callback becomes an error again here, outside paidRequest, and so
  // keeps its own message and code.
  if (answer instanceof Failure) throw answer;
  requireOrdered(textOf(answer.id), 'Pika submit did not return a job id.');
  return answer;
}

export interface PikaJobRecord extends ProviderTaskRecord {
  providerState: string;
}

interface WantedJob {
  taskId: string;
  apiKey: string;
  type?: 'image' | 'video';
}

/** The state of a job that was ordered earlier. */
export async function getPikaJobRecord(wanted: WantedJob): Promise<PikaJobRecord> {
  const { taskId, apiKey } = wanted;
  if (!taskId) throw new Failure('Pika task recovery requires a taskId.');
  const job = await askPika(jobPath(taskId), { apiKey, label: 'Pika job status' });
  return readPikaJob(job, wanted);
}

/**
 * The id is encoded because it becomes part of the path; a slash in it would otherwise lead to
 * another path.
 */
const jobPath = (taskId: string) => `/jobs/${encodeURIComponent(taskId)}`;

/** The state of a job, read from an answer about it. */
export async function readPikaJob(
  job: Fields,
  { taskId, apiKey, type = 'video' }: WantedJob,
): Promise<PikaJobRecord> {
  const providerState = textOf(job.status) || 'queued';
  if (providerState === 'failed') {
    // An error with the code insufficient_balance gives status 402 and its prepared message. The
    // prepared text for provider_error speaks of "this video", which is why it is adapted for
    // pictures below.
    const { message, code, statusCode } = mapPikaFailure(job, 'Pika generation failed');
    return {
      status: 'error',
      providerState,
      errorMessage: type === 'image' ? message.replace('this video', 'this image') : message,
      errorCode: code,
      statusCode,
      providerError: job.error,
      raw: job,
    };
  }
  // Only "failed" and "completed" end a job. Other states, also unknown ones, keep the caller
  // polling.
  if (providerState !== 'completed') return { status: 'pending', providerState, raw: job };
  const found = collectPikaResultUrls(job);
  // If the content has no address either, this makes a list with one empty entry, which the next
  // check turns into an error.
  const urls = found.length > 0 ? found : [urlOf(await getPikaJobContent(taskId, apiKey))];
  if (!urls[0]) {
    throw finishedWithoutResult(
      `Pika completed without ${type === 'image' ? 'an image' : 'a video'} URL.`,
    );
  }
  const media = urls.map(
    (url): GeneratedMedia => ({
      url,
      // Send the key only to Pika itself. Addresses on other hosts are signed and need none.
      ...(isPikaAddress(url) && { headers: keyHeaders(apiKey) }),
    }),
  );
  return {
    status: 'success',
    providerState,
    raw: job,
    media: type === 'image' ? media : media.slice(0, 1),
  };
}

export function collectPikaResultUrls({ output, content }: Fields) {
  const { images, videos, video, image, url } = fieldsOf(output);
  // The order sets the priority, since a video job keeps only the first address found. The
  // output's own url is wrapped in an object so that urlOf can read it like the other places;
  // places without an address are filtered out.
  const places = [...listOf(images), ...listOf(videos), video, image, { url }, content];
  return places.map(urlOf).filter(Boolean);
}

/** The content of a finished job. Empty if Pika has none. */
const getPikaJobContent = (taskId: string, apiKey: string) =>
  askPika(`${jobPath(taskId)}/content`, { apiKey, label: 'Pika job content' }).catch(
    (error): Fields => {
      // Only an answer that nothing is there counts as empty content. Other failures are passed
      // on, so a broken connection isn't reported as a job without a result.
      if (saysNothingIsThere(error)) return {};
      throw error;
    },
  );
