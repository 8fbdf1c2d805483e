/*
 * Orders a video from xAI and follows it until there is an address to return; nothing is
 * downloaded or stored here. generateXAIVideo sends the order, takes the task id from the answer
 * and passes followTask a reader for that id, reporting each phase through the optional
 * `onStatus`. getXAIVideoTaskRecord uses the same reader once, without waiting, for a caller that
 * kept the id.
 */
import { Failure } from '../../../shared/failure.ts';
import { textOf } from '../../../shared/fields.ts';
import { followTask } from '../../../shared/services/follow-task.ts';
import { requireOrdered } from '../../../shared/services/paid-request.ts';
import type {
  Order,
  ProviderTaskRecord,
  VideoAdapterRequest,
} from '../providers/provider-adapter.ts';
import { askXai } from './api.ts';
import { readXaiTask, type XaiTask, xaiTaskEnded } from './tasks.ts';
import { toXaiVideoRequest, type XaiVideoMode } from './video-request.ts';

/**
 * The time limits. Order, wait and download together must end before the backend ends its request
 * after 25 minutes.
 */
const ORDER_TIMEOUT_MS = 300_000;
/**
 * With these ten minutes and the five for the order, ten of the 25 remain for the download.
 */
const LONGEST_WAIT_MS = 600_000;
/**
 * describeProgress also multiplies by this pause, so a change here changes the seconds that the
 * user reads.
 */
const POLL_INTERVAL_MS = 5000;

interface XaiVideoRequest extends Order<VideoAdapterRequest> {
  mode?: XaiVideoMode;
}

/** Generates a video and returns its address and the id of its task. */
export async function generateXAIVideo(request: XaiVideoRequest) {
  const { apiKey, onStatus, cancelSignal, signal } = request;
  const { path, body } = toXaiVideoRequest(request);
  onStatus?.({
    phase: 'submitting',
    label: 'Submitting to xAI',
    detail: 'Creating Grok Imagine video task',
  });
  // The order gets `cancelSignal` and a time limit of its own. The request's `signal` is first
  // used in the wait below.
  const { request_id, status } = await askXai(path, {
    apiKey,
    body,
    label: 'xAI video create',
    onStatus,
    cancelSignal,
    signal: AbortSignal.timeout(ORDER_TIMEOUT_MS),
  });
  // The id is the one handle on the ordered task: polling, the status reports and the returned
  // value need it.
  const taskId = requireOrdered(textOf(request_id), 'xAI video API did not return request_id.');
  onStatus?.({
    phase: 'running',
    label: 'Waiting on xAI',
    providerTaskId: taskId,
    detail: 'Grok Imagine video task accepted by provider',
    providerState: String(status || 'pending'),
  });
  const { resultUrls = [], providerState } = await followTask(
    () => readXaiTask('videos', taskId, apiKey),
    {
      service: 'xAI',
      limitMs: LONGEST_WAIT_MS,
      pauseMs: POLL_INTERVAL_MS,
      signal,
      describeEnd: xaiTaskEnded('videos'),
      onPending: (task, round) =>
        onStatus?.({
          phase: 'running',
          label: 'Waiting on xAI',
          detail: describeProgress(task, round),
          providerTaskId: taskId,
          providerState: task.providerState,
        }),
    },
  );
  onStatus?.({
    phase: 'downloading',
    label: 'Downloading result',
    providerTaskId: taskId,
    detail: `Task status: ${providerState}`,
    providerState,
  });
  return { videoUrl: resultUrls[0]!, taskId };
}

function describeProgress({ providerState, raw: { progress } }: XaiTask, round: number) {
  // A pending task without a progress value is described by time: round 3 gives "Still running
  // after 15s". A progress of 0 is a value and gives "Progress 0%".
  if (providerState !== 'pending') return `Task status: ${providerState}`;
  return progress === undefined
    ? `Still running after ${(round * POLL_INTERVAL_MS) / 1000}s`
    : `Progress ${progress}%`;
}

/** The state of a video that was ordered earlier. */
export async function getXAIVideoTaskRecord({
  requestId,
  apiKey,
}: {
  requestId: string;
  apiKey: string;
}): Promise<ProviderTaskRecord> {
  // An empty string is refused as well, before anything is sent.
  if (!requestId) throw new Failure('xAI video task recovery requires a requestId');
  if (!apiKey) throw new Failure('xAI video task recovery requires XAI_API_KEY');
  return readXaiTask('videos', requestId, apiKey);
}
