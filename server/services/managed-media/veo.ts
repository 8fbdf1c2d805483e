/*
 * Makes clips through the gateway's /v1/videos paths, as one kind of VideoTasks. create starts the
 * paid task, readState and isFinished serve the polling, and readClip fetches the result. Each
 * request takes the relay's function where there is one and the direct path otherwise; both ways
 * run through withCredential, which repairs a refused key and sends again. Nothing is remembered
 * here between the calls, so the task ID has to be passed to each later request.
 */
import { Failure } from '../../../shared/failure.ts';
import { fieldsOf } from '../../../shared/fields.ts';
import { errorTextOf, isJson, readBody, readFields, readMedia, textOf } from './answers.ts';
import type { InputMedia } from './data-urls.ts';
import { type Gateway, submit } from './gateway.ts';
import type { CloudRelay } from './options.ts';
import { taskEnded } from './polling.ts';
import type { ManagedMediaRequest } from './request.ts';
import { pinLiteLLMVideoTaskId } from './task-id.ts';
import { statusOf, type VideoTasks } from './video-tasks.ts';

const FINISHED = ['completed', 'succeeded', 'success'];
const FAILED = ['failed', 'error', 'cancelled', 'canceled', 'expired'];
const DOWNLOAD_FAILED = 'Failed to download generated video.';

export function createVeoTasks(
  gateway: Gateway,
  relay: CloudRelay,
  readInput: (value: string) => Promise<InputMedia>,
): VideoTasks {
  const target = (taskId: string) => `/v1/videos/${encodeURIComponent(taskId)}`;
  const modality = 'video';

  return {
    kind: 'videos',
    timeoutMessage: 'LiteLLM video generation timed out.',

    async create({ gatewayId: model }, request) {
      const [startImage] = request.imageBase64;
      // The start image is read before submit, so one that cannot be read fails before anything is
      // paid for.
      const body = veoBody(model, request, startImage ? await readInput(startImage) : undefined);
      // The relay's functions are taken off their object and called without it, so they must not
      // depend on `this`.
      const { createVideo } = relay;
      const { fields, headers } = await submit(
        () =>
          createVideo
            ? gateway.withCredential(() => createVideo(body))
            : gateway.request({ path: '/v1/videos', modality, model, body }),
        () => 'LiteLLM video generation failed.',
      );
      const taskId = pinLiteLLMVideoTaskId(
        textOf(fields.id) || textOf(fields.request_id),
        headers.get('x-litellm-model-id') ?? '',
      );
      if (!taskId) throw new Failure('LiteLLM video generation returned no task ID.');
      return { taskId, state: fields };
    },

    async readState(taskId, { gatewayId: model }) {
      const { getVideoStatus } = relay;
      // The relay's call has no use for the credential that withCredential offers, but still gains
      // the repair and second try after a 401.
      const response = getVideoStatus
        ? await gateway.withCredential(() => getVideoStatus(taskId))
        : await gateway.request({ path: target(taskId), modality, model });
      return readFields(response, 'Managed video status failed.');
    },

    isFinished(state) {
      const status = statusOf(state);
      // The failure is marked as ended, so that insist in polling.ts would throw it at once
      // instead of retrying. A status in neither list, even an empty one, counts as still running.
      if (FAILED.includes(status)) {
        throw taskEnded(errorTextOf(state) ?? `LiteLLM video generation ${status}.`);
      }
      return FINISHED.includes(status);
    },

    async readClip(taskId) {
      const { getVideoContent } = relay;
      const response = getVideoContent
        ? await gateway.withCredential(() => getVideoContent(taskId))
        : await gateway.request({ path: `${target(taskId)}/content`, modality });
      // A refused answer goes to readMedia too, which throws it with its status; that status
      // decides whether asking again may help. Successful JSON holds a link instead of the clip.
      if (!response.ok || !isJson(response)) return readMedia(response, 'video', DOWNLOAD_FAILED);
      const { url, data } = fieldsOf(await readBody(response));
      const link = textOf(url) || textOf(fieldsOf(Array.isArray(data) && data[0]).url);
      if (!link) throw taskEnded('LiteLLM video content returned no video.');
      // The link is fetched plainly, without the gateway's headers and key.
      return readMedia(await fetch(link), 'video', DOWNLOAD_FAILED);
    },
  };
}

export function veoBody(
  model: string,
  request: Pick<ManagedMediaRequest, 'prompt' | 'duration' | 'resolution' | 'aspectRatio'>,
  image?: InputMedia,
) {
  // A duration of 0 spreads nothing, so `seconds` is left out. The aspect ratio has no field of
  // its own and shows just in `size`.
  const { prompt, duration, resolution } = request;
  const size = veoSize(request);
  return {
    model,
    prompt,
    ...(duration && { seconds: duration }),
    ...(size && { size }),
    parameters: {
      generateAudio: true,
      ...(resolution && resolution !== 'Auto' && { resolution }),
    },
    ...(image && { image: { bytesBase64Encoded: image.base64, mimeType: image.mediaType } }),
  };
}

/**
 * '1080p' with '9:16' gives 1080x1920, and '720p' without a ratio gives 1280x720. When both are
 * 'Auto' there is no size, and the choice stays with the gateway.
 */
function veoSize({
  resolution,
  aspectRatio,
}: Pick<ManagedMediaRequest, 'resolution' | 'aspectRatio'>) {
  const isUpright = aspectRatio === '9:16';
  if (resolution === '1080p') return isUpright ? '1080x1920' : '1920x1080';
  if (isUpright) return '720x1280';
  return resolution === '720p' || aspectRatio === '16:9' ? '1280x720' : undefined;
}
