/*
 * Runs a Pika order from start to finish: it builds the request, uploads the media, submits the
 * job and polls until there is a result. Pictures and videos share this path and differ in the
 * type passed along, which affects messages and the number of results. The upload must come before
 * the submission, since its result is the input that the job receives.
 */
import { Failure } from '../../../shared/failure.ts';
import { textOf } from '../../../shared/fields.ts';
import { followTask, taskEnded } from '../../../shared/services/follow-task.ts';
import type {
  ImageAdapterRequest,
  Order,
  VideoAdapterRequest,
} from '../providers/provider-adapter.ts';
import { getPikaJobRecord, type PikaJobRecord, readPikaJob, submitPikaJob } from './jobs.ts';
import type { PikaOrder } from './media.ts';
import { buildPikaRequest } from './request.ts';

const LONGEST_WAIT_MS = 600_000;
const PAUSE_MS = 3000;

export const generatePikaImage = (order: Order<ImageAdapterRequest>) => generate(order, 'image');

export const generatePikaVideo = async (order: Order<VideoAdapterRequest>) => {
  // A successful record has at least one address, because readPikaJob throws when it finds none,
  // so the first entry exists.
  const { media, ...job } = await generate(order, 'video');
  return { ...job, media: media[0]! };
};

async function generate(order: PikaOrder, type: 'image' | 'video') {
  const { apiKey, onStatus, cancelSignal, signal } = order;
  const { operationPath, input: given } = buildPikaRequest(order);
  // Loaded with the first order, since loading it would delay the start.
  const { uploadPikaMedia } = await import('./uploads.ts');
  const input = await uploadPikaMedia(given, apiKey, cancelSignal);
  onStatus?.({ phase: 'submitting', label: 'Submitting to Pika', detail: `Creating ${type} task` });
  const job = await submitPikaJob({ operationPath, input, apiKey, onStatus, cancelSignal });
  const wanted = { taskId: textOf(job.id), apiKey, type };
  const task = { providerTaskId: wanted.taskId, providerTaskKind: operationPath };
  const tell = (detail: string, providerState: string) =>
    onStatus?.({ ...task, phase: 'running', label: 'Waiting on Pika', detail, providerState });
  tell('Pika task accepted by provider', textOf(job.status) || 'queued');

  // The answer to the submission already describes the job, so it serves as the first reading, and
  // a job that is finished by then needs no status request. It is used once and then cleared;
  // otherwise each poll would see the same old state.
  let first: Promise<PikaJobRecord> | undefined = readPikaJob(job, wanted);
  const read = () => {
    const record = first ?? getPikaJobRecord(wanted);
    first = undefined;
    return record;
  };
  const { media = [] } = await followTask(read, {
    service: 'Pika',
    limitMs: LONGEST_WAIT_MS,
    pauseMs: PAUSE_MS,
    signal,
    describeEnd: ({ errorMessage = '', errorCode: code, statusCode, providerError }) =>
      taskEnded(errorMessage, { code, statusCode, providerError }),
    // Replaces the general timeout error by one with status 504 and keeps the original as its
    // cause.
    describeTimeout: (cause) =>
      new Failure('Pika generation timed out.', { statusCode: 504, cause }),
    onPending: ({ providerState }) => tell(`Task status: ${providerState}`, providerState),
  });
  return { ...task, media, apiModelId: operationPath };
}
