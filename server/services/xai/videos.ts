import { setTimeout as pause } from 'node:timers/promises';
import { Failure } from '../../../shared/failure.ts';
import type { OnProviderStatus, ProviderTaskRecord } from '../provider-adapter.ts';
import { askXai, reasonIn, type XaiAnswer } from './api.ts';
import { toXaiVideoRequest, type XaiVideoInputs } from './video-request.ts';

/** Ordering, waiting and the caller's download together end before a request's 25 minutes. */
const ORDER_TIMEOUT_MS = 300_000;
const LONGEST_WAIT_MS = 600_000;
const POLL_INTERVAL_MS = 5000;
const READ_TIMEOUT_MS = 60_000;

interface XaiVideoRequest extends XaiVideoInputs {
  apiKey: string;
  onStatus?: OnProviderStatus;
}

/** The finished video's address and the id of its task. */
export async function generateXAIVideo({ apiKey, onStatus, ...inputs }: XaiVideoRequest) {
  const { path, body } = toXaiVideoRequest(inputs);
  onStatus?.({
    phase: 'submitting',
    label: 'Submitting to xAI',
    detail: 'Creating Grok Imagine video task',
  });
  const { request_id: taskId, status } = await askXai(path, {
    ...{ apiKey, body, label: 'xAI video create' },
    signal: AbortSignal.timeout(ORDER_TIMEOUT_MS),
  });
  if (typeof taskId !== 'string' || !taskId) {
    throw new Failure('xAI video API did not return request_id');
  }
  onStatus?.({
    ...{ phase: 'running', label: 'Waiting on xAI', providerTaskId: taskId },
    detail: 'Grok Imagine video task accepted by provider',
    providerState: String(status || 'pending'),
  });
  return { videoUrl: await waitForVideo(taskId, apiKey, onStatus), taskId };
}

async function waitForVideo(
  taskId: string,
  apiKey: string,
  onStatus?: OnProviderStatus,
  limitMs = LONGEST_WAIT_MS,
) {
  const end = Date.now() + limitMs;
  for (let round = 1; Date.now() < end; round += 1) {
    const task = await readTask(taskId, apiKey);
    const { state } = task;
    const isDone = state === 'done';
    onStatus?.({
      phase: isDone ? 'downloading' : 'running',
      label: isDone ? 'Downloading result' : 'Waiting on xAI',
      detail: describeProgress(task, round),
      ...{ providerTaskId: taskId, providerState: state },
    });
    if (isDone) return videoUrlOf(task);
    if (hasFailed(task)) {
      throw new Failure(`xAI video ${state}: ${reasonIn(task.answer) || state}`);
    }
    await pause(POLL_INTERVAL_MS);
  }
  throw new Failure('xAI video generation timed out');
}

interface Task {
  state: string;
  answer: XaiAnswer;
}

async function readTask(taskId: string, apiKey: string): Promise<Task> {
  const signal = AbortSignal.timeout(READ_TIMEOUT_MS);
  const path = `/videos/${encodeURIComponent(taskId)}`;
  const answer = await askXai(path, { apiKey, signal, label: 'xAI video status' });
  return { answer, state: String(answer.status || 'pending') };
}

const hasFailed = ({ state }: Task) => state === 'failed' || state === 'expired';

function describeProgress({ state, answer: { progress } }: Task, round: number) {
  if (state !== 'pending') return `Task status: ${state}`;
  return progress === undefined
    ? `Still running after ${(round * POLL_INTERVAL_MS) / 1000}s`
    : `Progress ${progress}%`;
}

function videoUrlOf({ answer }: Task) {
  const { url } = (answer.video ?? {}) as { url?: string };
  if (url) return url;
  throw new Failure('xAI video completed but returned no video URL');
}

/** What became of a video that an earlier call ordered. */
export async function getXAIVideoTaskRecord({
  requestId,
  apiKey,
}: {
  requestId: string;
  apiKey: string;
}): Promise<ProviderTaskRecord> {
  if (!requestId) throw new Failure('xAI video task recovery requires a requestId');
  if (!apiKey) throw new Failure('xAI video task recovery requires XAI_API_KEY');
  const task = await readTask(requestId, apiKey);
  const { state: providerState, answer: raw } = task;
  if (providerState === 'done') {
    return { status: 'success', providerState, resultUrls: [videoUrlOf(task)], raw };
  }
  if (!hasFailed(task)) return { status: 'pending', providerState, raw };
  const errorMessage = reasonIn(raw) || `xAI video ${providerState}`;
  return { status: 'error', providerState, errorMessage, raw };
}
