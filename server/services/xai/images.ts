/*
 * Orders pictures from xAI and returns them with the id of their task, if there is one. The
 * request is first translated into xAI's body and sent as a deferred order. An answer with an id
 * is then followed until the task ends, while an answer without one must already contain the
 * pictures.
 */
import type { Failure } from '../../../shared/failure.ts';
import { getImageInputLimit } from '../../../shared/providers.ts';
import { followTask } from '../../../shared/services/follow-task.ts';
import type { GeneratedMedia, ImageAdapterRequest, Order } from '../providers/provider-adapter.ts';
import { askXai } from './api.ts';
import { picturesIn, readXaiTask, xaiTaskEnded } from './tasks.ts';

const LATEST_MODEL = 'grok-imagine-image-2.0';
const POLL_INTERVAL_MS = 2000;
const LONGEST_WAIT_MS = 600_000;

const normalized = (text = '') => text.trim().toLowerCase();

interface XaiPictures {
  media: GeneratedMedia[];
  taskId?: string;
}

/**
 * Orders pictures as a background task, which has an id at once, so that a lost connection loses no
 * paid picture.
 */
export async function generateXAIImage(request: Order<ImageAdapterRequest>): Promise<XaiPictures> {
  const { apiKey, onStatus, signal } = request;
  const answer = await order(request);
  const taskId = answer.request_id;
  // This is the way out after the fallback in `order`, whose answer holds the pictures themselves.
  if (typeof taskId !== 'string' || !taskId) return { media: picturesIn(answer) };
  // The id is reported before the waiting starts, so the task can still be found by it if the
  // waiting fails.
  onStatus?.({
    phase: 'running',
    label: 'Waiting on xAI',
    providerState: 'pending',
    detail: 'Grok Imagine task accepted by provider',
    providerTaskId: taskId,
    providerTaskKind: 'images',
  });
  const { media = [] } = await followTask(() => readXaiTask('images', taskId, apiKey), {
    service: 'xAI',
    limitMs: LONGEST_WAIT_MS,
    pauseMs: POLL_INTERVAL_MS,
    signal,
    describeEnd: xaiTaskEnded('images'),
  });
  return { media, taskId };
}

async function order(request: Order<ImageAdapterRequest>) {
  const { apiKey, onStatus, cancelSignal } = request;
  const { path, label, body } = toXaiImageRequest(request);
  const send = (body: object) => askXai(path, { apiKey, label, body, onStatus, cancelSignal });
  try {
    return await send({ ...body, deferred: true });
  } catch (error) {
    const { statusCode = 0, message } = error as Failure;
    // Both the status and the word must match. Any other failure is thrown on, because a second
    // order could be paid for in addition to the first.
    const isUnknown = [400, 422].includes(statusCode) && message.includes('deferred');
    // The refusal cost nothing, so the pictures are ordered again as part of the answer.
    if (isUnknown) return send({ ...body, response_format: 'b64_json' });
    throw error;
  }
}

function toXaiImageRequest({
  prompt = '',
  imageBase64Array = [],
  aspectRatio = '',
  resolution = '',
  imageQuality,
  variations = 1,
  modelId = LATEST_MODEL,
}: Order<ImageAdapterRequest>) {
  // Empty entries are dropped before the cut, so they don't use up places within the limit.
  const inputs = imageBase64Array
    .filter(Boolean)
    .slice(0, getImageInputLimit(LATEST_MODEL))
    .map((url) => ({ type: 'image_url', url }));
  const isEdit = inputs.length > 0;
  const isAuto = aspectRatio === 'Auto';
  const quality = normalized(imageQuality);
  // Unknown settings are replaced or left out, not refused: a resolution of "4K" becomes "1k", a
  // quality of "high" is not sent, and 3 variations become 1. An edit sends neither `n` nor an
  // automatic ratio. One input goes out as `image`, several as `images`.
  return {
    path: isEdit ? '/images/edits' : '/images/generations',
    label: isEdit ? 'xAI image edit' : 'xAI image generation',
    body: {
      model: normalized(modelId) === 'grok-imagine-image-quality' ? LATEST_MODEL : modelId,
      prompt,
      ...(aspectRatio && !(isAuto && isEdit) && { aspect_ratio: isAuto ? 'auto' : aspectRatio }),
      ...(resolution && { resolution: normalized(resolution) === '2k' ? '2k' : '1k' }),
      ...(['low', 'medium'].includes(quality) && { quality }),
      ...(isEdit
        ? inputs.length === 1
          ? { image: inputs[0] }
          : { images: inputs }
        : { n: [2, 4].includes(variations) ? variations : 1 }),
    },
  };
}
