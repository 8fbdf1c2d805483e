/*
 * Makes clips as interactions: a request is planned, its media are loaded, the task is created,
 * and its state is then read until it holds the finished clip. Creation and status requests share
 * one path, which tries the relay first and the gateway second. Creation also returns its first
 * state, so the caller can check that before it asks for the status. The clip is taken from the
 * state itself, either as inline data or through a link.
 */
import { Failure } from '../failure.ts';
import { textOf } from '../fields.ts';
import { takeSettingsFromSource } from '../models/source-settings.ts';
import { taskEnded } from '../services/follow-task.ts';
import { retryAfterOf } from '../services/http.ts';
import { LONGEST_WAIT_MS, type Upload, waitForTurn } from '../services/paid-request.ts';
import { readFields, receiveClip } from './answers.ts';
import { type Gateway, submit } from './gateway.ts';
import { interactionErrorMessage, interactionOutputVideo } from './omni-answer.ts';
import { omniBody, omniFormat, planOmniTask } from './omni-request.ts';
import type { CloudRelay, MediaReceiver, PollOptions } from './options.ts';
import type { createVideoInputReader } from './video-inputs.ts';
import { statusOf, type VideoTasks } from './video-tasks.ts';

const OMNI_TERMINAL_FAILURES = [
  'failed',
  'error',
  'cancelled',
  'canceled',
  'incomplete',
  'expired',
  'budget_exceeded',
];
/**
 * This counts the first request too, so there are at most two waits, of 1.5 and 3 seconds unless
 * the service asks for longer ones.
 */
const CREATE_ATTEMPTS = 3;
const FIRST_CAPACITY_WAIT_MS = 1500;
const PATH = '/v1beta/interactions';

const isBusy = (status: number) => status === 429 || status === 503;

/**
 * The relay's methods are optional and are called without their object, so they must not rely on
 * `this`.
 */
export function createOmniTasks(
  gateway: Gateway,
  relay: CloudRelay & MediaReceiver,
  readInput: ReturnType<typeof createVideoInputReader>,
  sleep: NonNullable<PollOptions['sleep']>,
): VideoTasks {
  /**
   * Sends a request through the account service, or to the gateway if that service doesn't support it.
   */
  const throughRelay = (
    ask: (() => Promise<Response | undefined>) | undefined,
    request: { path: string; model: string; body?: object; upload?: Upload },
  ) =>
    gateway.withCredentialRepair(async (credential) => {
      const relayed = await ask?.();
      // Any other status is final, even an error. Sending a creation on to the gateway after, say,
      // a 500 could start a second paid task.
      if (relayed && relayed.status !== 404 && relayed.status !== 405) return relayed;
      return gateway.send(credential, { ...request, modality: 'video' });
    }, request.upload?.cancelSignal);

  return {
    kind: 'interactions',
    timeoutMessage: 'LiteLLM Video Omni generation timed out.',

    async create({ id, gatewayId: model }, request, watch) {
      // The plan comes before any input is read, so a refused request loads nothing.
      const { task, inputs } = planOmniTask(request);
      const isSource = task === 'edit' || task === 'extend';
      // `Promise.all` keeps the order of the inputs, so the start frame stays ahead of the end
      // frame however long each takes to load.
      const media = await Promise.all(
        inputs.map(async ({ type, value }) => ({
          type,
          ...(await readInput(value, { type, isSource })),
        })),
      );
      // For tasks without a source this value is `extend` as well, but it is used only when
      // `isSource` is true.
      const videoMode = task === 'edit' ? 'video-edit' : 'extend';
      // Measures of the loaded source go before those that came with the request.
      const measures = media[0]?.measures ?? request.motionReferenceMeasures;
      const settings = isSource
        ? takeSettingsFromSource({ ...request, modelId: id, videoMode }, measures)
        : request;
      const body = omniBody(model, request.prompt, task, omniFormat(id, task, settings), media);
      const { createInteraction } = relay;
      const { fields } = await submit(
        (upload) =>
          fetchWithCapacityRetry(
            () =>
              throughRelay(createInteraction && (() => createInteraction(body, upload)), {
                path: PATH,
                model,
                body,
                upload,
              }),
            (ms) => waitForTurn('Video Omni', ms, watch, sleep),
          ),
        (status) =>
          isBusy(status)
            ? 'Video Omni is at capacity. Try again shortly.'
            : 'LiteLLM Video Omni generation failed.',
        // `fetchWithCapacityRetry` has already tried again.
        { ...watch, maxWaitMs: 0 },
      );
      // The id may come under either name. Without one the task can't be polled or resumed, so the
      // creation fails here.
      const taskId = textOf(fields.id) || textOf(fields.interaction_id);
      if (!taskId) throw new Failure('LiteLLM Video Omni returned no interaction ID.');
      return { taskId, state: fields };
    },

    async readState(taskId, { gatewayId: model }) {
      const { getInteractionStatus } = relay;
      const response = await throughRelay(
        getInteractionStatus && (() => getInteractionStatus(taskId)),
        { path: `${PATH}/${encodeURIComponent(taskId)}`, model },
      );
      return readFields(response, 'Managed Video Omni status failed.');
    },

    isFinished(state) {
      const status = statusOf(state);
      // A failed task throws instead of returning false, which would mean that it is still
      // running.
      if (OMNI_TERMINAL_FAILURES.includes(status)) {
        throw taskEnded(
          interactionErrorMessage(state) ??
            'Video Omni could not generate this request. Try revising the prompt or input.',
          { code: 'MANAGED_MEDIA_PROVIDER_REJECTED', statusCode: 422 },
        );
      }
      // Every other status, even an unknown one, counts as unfinished.
      return status === 'completed';
    },

    async fetchVideoContent(_taskId, state) {
      const video = interactionOutputVideo(state);
      if (!video) throw taskEnded('LiteLLM Video Omni returned no generated video.');
      const data = textOf(video.data);
      const mediaType = textOf(video.mime_type) || 'video/mp4';
      // Data may already be a whole data URL. Otherwise the prefix is added, so `AAAA` without a
      // type becomes `data:video/mp4;base64,AAAA`.
      if (data) return data.startsWith('data:') ? data : `data:${mediaType};base64,${data}`;
      const uri = textOf(video.uri);
      // Only web addresses can be fetched here, so a link with a scheme such as `gs:` ends the
      // task.
      if (!/^https?:\/\//i.test(uri)) {
        throw taskEnded(
          'LiteLLM Video Omni returned an unsupported video URI instead of inline media.',
        );
      }
      return receiveClip(
        await (relay.fetchLink ?? fetch)(uri),
        relay,
        'Failed to download Video Omni output.',
        mediaType,
      );
    },
  };
}

/** Sends a request again while the service is at capacity. Such a refusal costs nothing. */
export async function fetchWithCapacityRetry(
  send: () => Promise<Response>,
  sleep: NonNullable<PollOptions['sleep']>,
) {
  // The loop has no condition of its own, because the last attempt always returns. Only the base
  // wait doubles: after a `Retry-After` of 10 seconds the next base is 3000 ms, not 20 seconds.
  for (let attempt = 1, waitMs = FIRST_CAPACITY_WAIT_MS; ; attempt += 1, waitMs *= 2) {
    const response = await send();
    const wait = Math.max(waitMs, retryAfterOf(response));
    // A wait that is too long is not shortened. The busy answer goes back at once, and the caller
    // reports it.
    const isLastWord = attempt === CREATE_ATTEMPTS || wait > LONGEST_WAIT_MS;
    if (!isBusy(response.status) || isLastWord) return response;
    // The refused answer is never read, so its body is cancelled to free the connection before the
    // wait.
    await response.body?.cancel();
    await sleep(wait);
  }
}
