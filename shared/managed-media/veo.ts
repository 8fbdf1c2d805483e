/*
 * Orders, follows and downloads clips through the gateway's `/v1/videos` paths, or through the
 * relay's own functions where it has them. `create` yields a task id, `readState` is repeated
 * until `isFinished` returns true, and `fetchVideoContent` then gets the clip. The id is the only
 * thing that links these steps, as nothing is stored between calls. A task that ended without a
 * clip throws a `taskEnded` error, which stops the polling instead of being retried.
 */
import { Failure } from '../failure.ts';
import { fieldsOf, textOf } from '../fields.ts';
import type { VideoGenerationRequest } from '../generation-requests.ts';
import { taskEnded } from '../services/follow-task.ts';
import { errorTextOf, isJson, readBody, readFields, receiveClip } from './answers.ts';
import type { InputMedia } from './data-urls.ts';
import { type Gateway, submit } from './gateway.ts';
import type { CloudRelay, MediaReceiver } from './options.ts';
import { pinLiteLLMVideoTaskId } from './task-id.ts';
import type { createVideoInputReader } from './video-inputs.ts';
import { statusOf, type VideoTasks } from './video-tasks.ts';

const FINISHED = ['completed', 'succeeded', 'success'];
const FAILED = ['failed', 'error', 'cancelled', 'canceled', 'expired'];
const DOWNLOAD_FAILED = 'Failed to download generated video.';

export function createVeoTasks(
  gateway: Gateway,
  relay: CloudRelay & MediaReceiver,
  readInput: ReturnType<typeof createVideoInputReader>,
): VideoTasks {
  // The id is encoded because it may contain characters such as "/" that would change the path.
  const target = (taskId: string) => `/v1/videos/${encodeURIComponent(taskId)}`;
  const modality = 'video';

  return {
    kind: 'videos',
    timeoutMessage: 'LiteLLM video generation timed out.',

    async create({ gatewayId: model }, request, watch) {
      const { imageBase64: startImage } = request;
      const image = startImage ? await readInput(startImage, { type: 'image' }) : undefined;
      const body = veoBody(model, request, image);
      const { createVideo } = relay;
      const { fields, headers } = await submit(
        (upload) =>
          createVideo
            ? gateway.withCredentialRepair(() => createVideo(body, upload), watch.cancelSignal)
            : gateway.request({ path: '/v1/videos', modality, model, body, upload }),
        () => 'LiteLLM video generation failed.',
        watch,
      );
      // Later requests must reach the deployment that took the order, so the id is pinned before
      // anyone sees it. Without the header the id is only trimmed.
      const taskId = pinLiteLLMVideoTaskId(
        textOf(fields.id) || textOf(fields.request_id),
        headers.get('x-litellm-model-id') ?? '',
      );
      if (!taskId) throw new Failure('LiteLLM video generation returned no task ID.');
      return { taskId, state: fields };
    },

    async readState(taskId, { gatewayId: model }) {
      const { getVideoStatus } = relay;
      const response = getVideoStatus
        ? await gateway.withCredentialRepair(() => getVideoStatus(taskId))
        : await gateway.request({ path: target(taskId), modality, model });
      return readFields(response, 'Managed video status failed.');
    },

    isFinished(state) {
      const status = statusOf(state);
      // `statusOf` gives lowercase words, so "Cancelled" matches here. A status in neither list,
      // such as "queued", counts as unfinished and the polling goes on.
      if (FAILED.includes(status)) {
        throw taskEnded(errorTextOf(state) ?? `LiteLLM video generation ${status}.`);
      }
      return FINISHED.includes(status);
    },

    async fetchVideoContent(taskId) {
      const { getVideoContent } = relay;
      const response = getVideoContent
        ? await gateway.withCredentialRepair(() => getVideoContent(taskId))
        : await gateway.request({ path: `${target(taskId)}/content`, modality });
      // An answer is either the clip itself or JSON with a link to it. A failed answer goes to
      // `receiveClip` even if it is JSON, so that its error isn't searched for a link.
      if (!response.ok || !isJson(response)) return receiveClip(response, relay, DOWNLOAD_FAILED);
      const { url, data } = fieldsOf(await readBody(response));
      // A link at the top level wins over that of the first entry in `data`.
      const link = textOf(url) || textOf(fieldsOf(Array.isArray(data) && data[0]).url);
      if (!link) throw taskEnded('LiteLLM video content returned no video.');
      return receiveClip(await (relay.fetchLink ?? fetch)(link), relay, DOWNLOAD_FAILED);
    },
  };
}

export function veoBody(
  model: string,
  request: Pick<VideoGenerationRequest, 'prompt' | 'duration' | 'resolution' | 'aspectRatio'>,
  image?: InputMedia,
) {
  const { prompt, duration, resolution } = request;
  // Unset values are left out of the body, not sent as undefined or 0. For example, "1080p" with
  // "9:16" gives the size "1080x1920" and also `parameters.resolution` "1080p", while "Auto" is
  // never sent as a resolution.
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

function veoSize({
  resolution,
  aspectRatio,
}: Pick<VideoGenerationRequest, 'resolution' | 'aspectRatio'>) {
  const isUpright = aspectRatio === '9:16';
  if (resolution === '1080p') return isUpright ? '1080x1920' : '1920x1080';
  if (isUpright) return '720x1280';
  // Without a known resolution or ratio there is no size, so `veoBody` omits the field.
  return resolution === '720p' || aspectRatio === '16:9' ? '1280x720' : undefined;
}
