/*
 * Makes, edits or extends a video with Gemini Omni on Vertex, and reads the state of one that was
 * ordered earlier. The request is checked and turned into an order body, which is first sent as a
 * background task. The id and state from the answer go to `followClip`, together with a function
 * that reads the interaction again. That function and a later recovery use the same record reader,
 * so both judge an answer alike.
 */
import { clamp } from '../../../shared/clamp.ts';
import { Failure } from '../../../shared/failure.ts';
import { type Fields, fieldsOf, textOf } from '../../../shared/fields.ts';
import {
  getVideoReferenceImageLimit,
  getVideoReferenceVideoLimit,
} from '../../../shared/providers.ts';
import { isModelMissing } from '../gemini/google-api.ts';
import { extractInteractionMedia, UNFINISHED } from '../gemini/interactions.ts';
import { chooseTask, imagesFor, mapGeminiOmniResolution } from '../gemini/omni-request.ts';
import { extractProviderErrorMessage } from '../providers/failures.ts';
import type {
  Order,
  ProviderTaskRecord,
  VideoAdapterRequest,
} from '../providers/provider-adapter.ts';
import { shortenReferenceVideo } from '../providers/reference-video.ts';
import { createClient, readInline } from './client.ts';
import { followClip } from './veo.ts';

export const VERTEX_OMNI = 'vertex-gemini-omni';
/**
 * Marks a task id as an interaction. The provider compares it later to decide which reader a task
 * belongs to.
 */
export const VERTEX_INTERACTION = 'vertex-interactions';
const API_MODEL = 'gemini-omni-1.1-flash-preview';
/** The model's name after the preview has ended. */
const LASTING_MODEL = 'gemini-omni-1.1-flash';
const LOCATION = 'global';
const FAILED = 'Google Vertex Gemini Omni generation failed.';

export async function generateVertexOmniVideo(request: Order<VideoAdapterRequest>) {
  const { apiKey } = request;
  const { order, model } = await placeOrder(request);
  const interactionId = textOf(order.id);
  const task = { providerTaskId: interactionId, providerTaskKind: VERTEX_INTERACTION };
  const videoBuffer = await followClip(
    { ...task, providerState: textOf(order.status) },
    request,
    async () => {
      // The record of a failed or cancelled task may have an empty message, so a general one fills
      // in here.
      const record = await getVertexOmniInteractionRecord({ interactionId, apiKey });
      return { ...record, errorMessage: record.errorMessage || FAILED };
    },
  );
  return { videoBuffer, interactionId, apiModelId: model };
}

/**
 * Orders the video as a background task, which has an id before it is finished, so that a lost
 * connection loses nothing. If Google refuses that, the order is sent in another way.
 */
async function placeOrder(request: Order<VideoAdapterRequest>) {
  const vertex = createClient(request.apiKey, LOCATION);
  const body = await toOmniOrder(request);
  let way: { model: string; background?: true } = { model: API_MODEL, background: true };
  // The loop can't run on forever, because each change of `way` is possible only once: the model
  // name changes only from the preview name, and `background` can be dropped only while it is set.
  // That makes three attempts at most. Any other error ends the loop.
  for (;;) {
    try {
      const order = await vertex.order('interactions', { ...way, ...body }, request);
      // The name that Google accepted is returned as well, since it may no longer be the one tried
      // first.
      return { order, model: way.model };
    } catch (error) {
      // A refusal costs nothing, so the order can be sent again in another way.
      if (isModelMissing(error as Failure) && way.model === API_MODEL) {
        way = { ...way, model: LASTING_MODEL };
      } else if (isAboutWay(error as Failure) && way.background) way = { model: way.model };
      else throw error;
    }
  }
}

/** Whether Google refused the background task. It often doesn't name the field that it refuses. */
const isAboutWay = ({ httpStatus, providerError }: Failure) =>
  httpStatus === 400 &&
  /background|invalid argument/i.test(extractProviderErrorMessage(providerError) ?? '');

/**
 * Builds the part of the order that is the same for each attempt, so the inputs are read and the
 * clips shortened only once. Problems with the input throw here, before anything has been ordered.
 */
async function toOmniOrder(request: Order<VideoAdapterRequest>) {
  const { prompt = '', imageBase64, lastFrameBase64, motionReferenceUrl } = request;
  if (lastFrameBase64 && !imageBase64) {
    throw new Failure('Gemini Omni interpolation requires a start frame and an end frame.');
  }
  // Empty entries go before the cut, so they don't use up the limit. With a limit of 2, an empty
  // entry followed by A and B still keeps both A and B.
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
  // An edit or extension sends its source clip as the only video. Reference clips are sent only
  // for the reference task.
  const videos = goesOn ? [readMedium('video', motionReferenceUrl!)] : [];
  for (const clip of task === 'reference_to_video' ? clips : []) {
    // This result is thrown away on purpose: the call refuses a malformed data URL before any work
    // goes into shortening the clip.
    readMedium('video', clip);
    videos.push(readMedium('video', await shortenReferenceVideo(clip)));
  }
  // A missing, zero or non-numeric duration counts as 8. Others are held between 3 and 10, so 2
  // becomes 3 and 30 becomes 10.
  const seconds = clamp(Number(request.duration) || 8, 3, 10);
  // The text follows the media in the input. An edit or extension states no ratio; for the other
  // tasks, anything but 9:16 becomes 16:9.
  return {
    input: [...images, ...videos, { type: 'text', text: prompt }],
    response_format: [
      {
        type: 'video',
        delivery: 'inline',
        resolution: mapGeminiOmniResolution(request.resolution),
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

/** The state of a video that was ordered earlier. */
export async function getVertexOmniInteractionRecord({
  interactionId,
  apiKey,
}: {
  interactionId: string;
  apiKey: string;
}): Promise<ProviderTaskRecord> {
  // Encoding keeps the id a single segment of the path, whatever characters it contains.
  const path = `interactions/${encodeURIComponent(interactionId)}`;
  return describeInteraction(await createClient(apiKey, LOCATION).ask(path));
}

/**
 * Sorts an interaction into pending, error or success. A missing state counts as pending, so
 * following goes on. A state that is neither unfinished nor failed is judged by whether the answer
 * contains a video, because a finished task may still have none.
 */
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
    // The record says 'completed' here, whichever finished state Google named.
    return { status: 'success', providerState: 'completed', videoBuffer };
  }
  return {
    status: 'error',
    providerState,
    errorMessage: errorMessage || 'Google Vertex Omni returned no inline video data.',
  };
}
