import { Failure } from '../../../shared/failure.ts';
import { type Fields, fieldsOf, textOf } from '../../../shared/fields.ts';
import {
  getVideoReferenceImageLimit,
  getVideoReferenceVideoLimit,
} from '../../../shared/providers.ts';
import { followTask, taskEnded } from '../../../shared/services/follow-task.ts';
import { MAY_HAVE_BEEN_CHARGED } from '../../../shared/services/paid-request.ts';
import { isAboutModel } from '../gemini/google-api.ts';
import { extractInteractionMedia, UNFINISHED } from '../gemini/interactions.ts';
import { chooseTask, imagesFor, mapResolution } from '../gemini/omni-request.ts';
import { shortenReferenceVideo } from '../gemini/reference-video.ts';
import { extractProviderErrorMessage } from '../providers/failures.ts';
import type {
  Order,
  ProviderTaskRecord,
  VideoAdapterRequest,
} from '../providers/provider-adapter.ts';
import { createClient, readInline, SERVICE } from './client.ts';
import { LONGEST_WAIT_MS, POLL_MS } from './veo.ts';

export const VERTEX_OMNI = 'vertex-gemini-omni';
export const VERTEX_INTERACTION = 'vertex-interactions';
const API_MODEL = 'gemini-omni-1.1-flash-preview';
/** The same under the name that stays when the preview ends. */
const LASTING_MODEL = 'gemini-omni-1.1-flash';
const LOCATION = 'global';

export async function generateVertexOmniVideo(request: Order<VideoAdapterRequest>) {
  const { apiKey, onStatus, signal } = request;
  const { order, model } = await placeOrder(request);
  const interactionId = textOf(order.id);
  if (!interactionId)
    throw new Failure(
      `Google Vertex did not name the clip that it started. ${MAY_HAVE_BEEN_CHARGED}`,
    );
  onStatus?.({
    phase: 'running',
    label: 'Waiting on Google Vertex',
    providerState: textOf(order.status),
    providerTaskId: interactionId,
    providerTaskKind: VERTEX_INTERACTION,
  });
  const { videoBuffer } = await followTask(
    () => getVertexOmniInteractionRecord({ interactionId, apiKey }),
    {
      service: SERVICE,
      limitMs: LONGEST_WAIT_MS,
      pauseMs: POLL_MS,
      signal,
      describeEnd: ({ errorMessage }) =>
        taskEnded(errorMessage || 'Google Vertex Gemini Omni generation failed.'),
    },
  );
  return { videoBuffer: videoBuffer!, interactionId, apiModelId: model };
}

/** In the background, the clip has a name before it is made, and a lost connection loses nothing. */
async function placeOrder(request: Order<VideoAdapterRequest>) {
  const vertex = createClient(request.apiKey, LOCATION);
  const body = await toOmniOrder(request);
  let way: { model: string; background?: true } = { model: API_MODEL, background: true };
  for (;;) {
    try {
      const order = await vertex.order('interactions', { ...way, ...body }, request);
      return { order, model: way.model };
    } catch (error) {
      // What is refused costs nothing, and may be ordered in another way.
      if (isAboutModel(error as Failure) && way.model === API_MODEL) {
        way = { ...way, model: LASTING_MODEL };
      } else if (isAboutWay(error as Failure) && way.background) way = { model: way.model };
      else throw error;
    }
  }
}

/** Google often names no field that it doesn't take. */
const isAboutWay = ({ httpStatus, providerError }: Failure) =>
  httpStatus === 400 &&
  /background|invalid argument/i.test(extractProviderErrorMessage(providerError) ?? '');

async function toOmniOrder(request: Order<VideoAdapterRequest>) {
  const { prompt = '', imageBase64, lastFrameBase64, motionReferenceUrl } = request;
  if (lastFrameBase64 && !imageBase64) {
    throw new Failure('Gemini Omni interpolation requires a start frame and an end frame.');
  }
  const pictures = (request.referenceImages ?? [])
    .filter(Boolean)
    .slice(0, getVideoReferenceImageLimit(VERTEX_OMNI));
  const clips = (request.referenceVideos ?? [])
    .filter(Boolean)
    .slice(0, getVideoReferenceVideoLimit(VERTEX_OMNI));
  const task = chooseTask(request, pictures.length + clips.length > 0);
  const goesOn = task === 'edit' || task === 'extend';
  if (goesOn && !motionReferenceUrl) {
    const what = task === 'edit' ? 'video edit' : 'extend';
    throw new Failure(`Gemini Omni ${what} requires one source video.`);
  }
  const frames = [imageBase64, lastFrameBase64].filter((frame) => frame !== undefined);
  const images = imagesFor(task, frames, pictures).map((url) => readMedium('image', url));
  const videos = goesOn ? [readMedium('video', motionReferenceUrl!)] : [];
  for (const clip of task === 'reference_to_video' ? clips : []) {
    readMedium('video', clip);
    videos.push(readMedium('video', await shortenReferenceVideo(clip)));
  }
  const seconds = Math.min(10, Math.max(3, Number(request.duration) || 8));
  return {
    input: [...images, ...videos, { type: 'text', text: prompt }],
    response_format: [
      {
        type: 'video',
        delivery: 'inline',
        resolution: mapResolution(request.resolution),
        ...(!goesOn && { aspect_ratio: request.aspectRatio === '9:16' ? '9:16' : '16:9' }),
        // An edited clip keeps its length.
        ...(task !== 'edit' && { duration: `${seconds}s` }),
      },
    ],
    generation_config: { video_config: { task } },
  };
}

function readMedium(type: 'image' | 'video', dataUrl: string) {
  const refusal = `Google Vertex ${type} input must be a base64 data URL.`;
  const { mimeType, data } = readInline(dataUrl, refusal);
  return { type, mime_type: mimeType, data };
}

/** What became of a clip that an earlier call ordered. */
export async function getVertexOmniInteractionRecord({
  interactionId,
  apiKey,
}: {
  interactionId: string;
  apiKey: string;
}): Promise<ProviderTaskRecord> {
  const path = `interactions/${encodeURIComponent(interactionId)}`;
  return describeInteraction(await createClient(apiKey, LOCATION).ask(path));
}

function describeInteraction(raw: Fields): ProviderTaskRecord {
  const providerState = textOf(raw.status);
  if (!providerState || UNFINISHED.includes(providerState)) {
    return { status: 'pending', providerState };
  }
  const errorMessage = textOf(fieldsOf(raw.error).message);
  if (['failed', 'cancelled'].includes(providerState)) {
    return { status: 'error', providerState, errorMessage };
  }
  const { data } = extractInteractionMedia(raw, 'video') ?? {};
  if (data) {
    const videoBuffer = Buffer.from(`${data}`, 'base64');
    return { status: 'success', providerState: 'completed', videoBuffer };
  }
  return {
    status: 'error',
    providerState,
    errorMessage: errorMessage || 'Google Vertex Omni returned no inline video data.',
  };
}
