/*
 * Orders a video from OpenRouter and polls the job until it ends, or reads a job that was ordered
 * earlier. Both ways use the same status reader, which reduces OpenRouter's states to pending,
 * success or error. The id returned by the order is what ties the steps together: it is reported
 * at once through onStatus and later identifies the job. Where a job lives at another address of
 * OpenRouter, that address takes the id's place.
 */
import { Failure } from '../../../shared/failure.ts';
import { type Fields, listOf, textOf } from '../../../shared/fields.ts';
import { followTask, taskEnded } from '../../../shared/services/follow-task.ts';
import { requireOrdered } from '../../../shared/services/paid-request.ts';
import { durationFromEnvironment } from '../../utils/duration-from-environment.ts';
import type {
  Order,
  ProviderTaskRecord,
  VideoAdapterRequest,
} from '../providers/provider-adapter.ts';
import { askOpenRouter, costOf, openRouterAddress, reasonIn } from './api.ts';
import { toOpenRouterVideoRequest } from './video-request.ts';

const KIND = 'openrouter-videos';
const FIRST_POLL_MS = durationFromEnvironment('OPENROUTER_VIDEO_INITIAL_POLL_MS', 10_000);
const LONGEST_POLL_MS = durationFromEnvironment(
  'OPENROUTER_VIDEO_MAX_POLL_MS',
  30_000,
  FIRST_POLL_MS,
);
/**
 * A first pause of 10,000 ms gives later pauses of 15,000. With a first pause of 25,000 and a
 * longest one of 30,000, the result is 30,000 instead of 37,500.
 */
const LATER_POLLS_MS = Math.min(LONGEST_POLL_MS, Math.ceil(FIRST_POLL_MS * 1.5));
const LONGEST_WAIT_MS = durationFromEnvironment('OPENROUTER_VIDEO_MAX_WAIT_MS', 600_000, 1000);

interface OpenRouterTask extends ProviderTaskRecord {
  providerState: string;
}

export async function generateOpenRouterVideo(request: Order<VideoAdapterRequest>) {
  const { apiKey, onStatus, cancelSignal, signal } = request;
  // Built before anything is sent, so an unsupported model or input throws without an order being
  // placed.
  const body = toOpenRouterVideoRequest(request);
  const order = await askOpenRouter(openRouterAddress('/videos'), {
    apiKey,
    body,
    onStatus,
    cancelSignal,
    label: 'OpenRouter video generation',
  });
  const missing = 'OpenRouter video generation returned no task id.';
  // Without an id the job could not be polled or recovered, so an answer that lacks one ends the
  // run here.
  const taskId = requireOrdered(taskIdOf(order), missing);
  const task = { providerTaskId: taskId, providerTaskKind: KIND };
  onStatus?.({
    ...task,
    phase: 'submitting',
    label: 'Submitting to OpenRouter',
    detail: `Creating ${body.model} task`,
    providerState: textOf(order.status).toLowerCase() || 'pending',
  });
  const { resultUrls, resultHeaders, cost } = await followTask(
    () => getOpenRouterVideoTaskRecord({ taskId, apiKey }),
    {
      service: 'OpenRouter',
      limitMs: LONGEST_WAIT_MS,
      signal,
      pauseMs: (round) => (round === 1 ? FIRST_POLL_MS : LATER_POLLS_MS),
      describeEnd: ({ errorMessage, providerState, providerError }) =>
        taskEnded(`OpenRouter video generation failed: ${errorMessage || providerState}`, {
          providerError,
        }),
      onPending: ({ providerState }, round) =>
        onStatus?.({
          ...task,
          phase: 'running',
          label: 'Waiting on OpenRouter',
          providerState,
          detail: `Task status: ${providerState} (poll ${round})`,
        }),
    },
  );
  return { ...task, url: resultUrls![0]!, headers: resultHeaders, cost, apiModelId: body.model };
}

const usualAddress = (id: string) => openRouterAddress(`/videos/${encodeURIComponent(id)}`);

/**
 * The name under which the job is read: its id, or its address when OpenRouter keeps it elsewhere, for
 * example in another region.
 */
function taskIdOf({ id, polling_url }: Fields) {
  // The usual address serves as the base, so a relative polling_url is resolved against it, and
  // one that can't be parsed falls back to it.
  const usual = usualAddress(textOf(id));
  const address = URL.parse(textOf(polling_url) || usual, usual)?.href ?? usual;
  // The address is kept only if it differs from the usual one and belongs to OpenRouter, because
  // the key is sent there with each poll. Without an id the result stays empty, even if there is a
  // polling address.
  return textOf(id) && address !== usual && isOwnHost(address) ? address : textOf(id);
}

const ENDED = ['failed', 'cancelled', 'canceled', 'expired'];

/** The state of a video that was ordered earlier. */
export async function getOpenRouterVideoTaskRecord({
  taskId,
  apiKey,
}: {
  taskId: string;
  apiKey: string;
}): Promise<OpenRouterTask> {
  const id = taskId.trim();
  if (!id) throw new Failure('OpenRouter video task recovery requires a taskId.');
  // The task id can itself be an address, as taskIdOf returns one for jobs kept elsewhere.
  // Everything else, including an address on a foreign host, is encoded into the usual path, so
  // the key doesn't go to that host.
  const address = isOwnHost(id) ? id : usualAddress(id);
  const raw = await askOpenRouter(address, { apiKey, label: 'OpenRouter video status' });
  const providerState = textOf(raw.status).toLowerCase() || 'pending';
  const task = { providerState, raw };
  if (ENDED.includes(providerState)) {
    const reason = reasonIn(raw);
    const errorMessage = reason ?? `OpenRouter video ${providerState}`;
    return {
      status: 'error',
      ...task,
      errorMessage,
      providerError: reason && (raw.error ?? raw),
    };
  }
  // A state that is neither in ENDED nor "completed" counts as pending, even an unknown one, so
  // polling goes on until the time limit.
  if (providerState !== 'completed') return { status: 'pending', ...task };
  // Takes the first listed address that isn't empty. Otherwise the content is read below the
  // address that answered, so a job kept elsewhere is also fetched from there.
  const url = listOf(raw.unsigned_urls).map(textOf).find(Boolean) ?? `${address}/content?index=0`;
  return {
    status: 'success',
    ...task,
    resultUrls: [url],
    cost: costOf(raw),
    // Send the key only to OpenRouter itself. Addresses on other hosts are signed and need none.
    ...(isOwnHost(url) && { resultHeaders: { Authorization: `Bearer ${apiKey}` } }),
  };
}

function isOwnHost(address: string) {
  const url = URL.parse(address);
  const own = URL.parse(openRouterAddress(''))!;
  // The host must be openrouter.ai or a subdomain of it; a name that merely ends in the same
  // letters lacks the dot and fails. Text that isn't an address, such as a plain id, parses to
  // null and fails both tests.
  const isSafe = url?.protocol === 'https:' && /(?:^|\.)openrouter\.ai$/.test(url.hostname);
  return isSafe || url?.origin === own.origin;
}
