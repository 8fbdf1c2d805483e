/*
 * Orders a video from Gemini Omni and waits until its file is available, or reads the state of an
 * interaction created earlier. The request is first planned, then its videos are uploaded, and
 * only then is the paid request posted; the interaction in the answer is followed to its media. If
 * the earlier interaction to continue is gone, the order is planned and sent once more with the
 * source video itself. One deadline covers both tries.
 */
import { Failure } from '../../../shared/failure.ts';
import { filledTextOf } from '../../../shared/fields.ts';
import { NEVER_REACHED } from '../../../shared/services/paid-request.ts';
import type { ProviderGeneration } from '../../../shared/workflow-node.ts';
import { parseDataUrl } from '../../utils/data-url.ts';
import { resolveMediaToBase64 } from '../library/imageHelpers.ts';
import type { ProviderTaskRecord } from '../providers/provider-adapter.ts';
import { shortenReferenceVideo } from '../providers/reference-video.ts';
import { type GoogleCall, uploadDataUrlToGeminiFile } from './files.ts';
import {
  describeInteraction,
  followInteraction,
  isInteractionMissing,
  postGeminiInteraction,
  readGeminiInteraction,
} from './interactions.ts';
import {
  GEMINI_OMNI_MODEL,
  type GeminiOmniRequest,
  planGeminiOmniRequest,
} from './omni-request.ts';

/** The time limit for an order with its uploads. The backend ends its requests after 25 minutes. */
const LONGEST_ORDER_MS = 20 * 60_000;
/**
 * Used for failed uploads only. They come before the paid request, so it is true that nothing was
 * ordered.
 */
const NOT_SENT =
  "Your video didn't reach Google, so nothing was ordered. Check your connection and try again.";
const NO_VIDEO = 'Gemini Omni response did not include video data or a video URI';

export async function generateGeminiOmniVideo(request: GeminiOmniRequest) {
  const { onStatus } = request;
  const interaction = await order(request);
  const interactionId = filledTextOf(interaction.id);
  // The id is reported before the wait, so a listener knows it even if the wait then fails.
  onStatus?.({
    phase: 'downloading',
    label: 'Downloading result',
    detail: 'Gemini Omni interaction created. Fetching video file',
    providerTaskId: interactionId,
    providerState: filledTextOf(interaction.status) ?? 'completed',
  });
  // This reads only apiKey and onStatus from the request, so the order's deadline does not apply
  // here; the wait has its own limit of four minutes.
  const media = await followInteraction(interaction, request, 'video', NO_VIDEO);
  if ('url' in media) {
    onStatus?.({
      phase: 'downloading',
      label: 'Downloading result',
      detail: 'Gemini Omni finished. Fetching video file',
    });
  }
  return {
    media,
    interactionId,
    providerGeneration: interactionId ? describe(interactionId) : undefined,
  };
}

/**
 * providerId, modelId and apiModelId must match what getGeminiOmniPreviousInteractionId compares.
 * With another value, a later edit or extension could not continue this interaction and would need
 * the video itself.
 */
const describe = (interactionId: string): ProviderGeneration => ({
  providerId: 'google',
  modelId: 'gemini-omni',
  apiModelId: GEMINI_OMNI_MODEL,
  providerTaskId: interactionId,
  providerTaskKind: 'interactions',
  interactionId,
  statefulEditable: true,
  generatedAt: new Date().toISOString(),
});

type Plan = ReturnType<typeof planGeminiOmniRequest>;

async function order(request: GeminiOmniRequest) {
  const { apiKey, onStatus, cancelSignal, motionReferenceUrl } = request;
  // The signal is made once, so a second try gets only the time left: after 5 minutes spent on the
  // first, 15 remain.
  const call = { apiKey, onStatus, cancelSignal, deadline: AbortSignal.timeout(LONGEST_ORDER_MS) };
  const plan = planGeminiOmniRequest(request);
  try {
    // Without await, a rejection would leave this function past the catch below.
    return await submit(plan, call);
  } catch (error) {
    // A 400 or 404 means a missing interaction only if the plan named one. Other errors pass
    // through, so they never lead to a second order.
    if (!plan.previousInteractionId || !isInteractionMissing(error)) throw error;
    const sourceVideo = await resolveMediaToBase64(motionReferenceUrl, 'video');
    if (!sourceVideo) throw error;
    // Clearing the generation makes the planner choose the source video over the id. The new plan
    // also names the task in its settings again, and drops the added sentence from an extend
    // prompt.
    const afresh = { motionReferenceUrl: sourceVideo, sourceVideoProviderGeneration: undefined };
    return submit(planGeminiOmniRequest({ ...request, ...afresh }), call);
  }
}

async function submit(plan: Plan, call: GoogleCall) {
  const { settings, requestSummary } = plan;
  const body = { model: GEMINI_OMNI_MODEL, input: await inputOf(plan, call), ...settings };
  // Reported after the uploads, since isOrdered would be wrong if one of them failed.
  call.onStatus?.({
    phase: 'submitting',
    isOrdered: true,
    hasClips: true,
    label: 'Submitting to Gemini Omni',
    detail: `Creating ${requestSummary.task.replaceAll('_', ' ')} interaction`,
  });
  console.log('[Gemini Omni] Calling Interactions API:', requestSummary);
  return postGeminiInteraction(call, body, requestSummary);
}

async function inputOf(
  { text, images, videos, sourceVideo, requestSummary }: Plan,
  call: GoogleCall,
) {
  const parts: object[] = images.map(dataUrlToInteractionImagePart);
  if (sourceVideo) parts.push(await omniVideoPart(call, sourceVideo, requestSummary.task));
  for (const [index, video] of videos.entries()) {
    const beginning = await shortenReferenceVideo(video);
    parts.push(await omniVideoPart(call, beginning, `ref-${index + 1}`));
  }
  return parts.length > 0 ? [...parts, { type: 'text', text }] : text;
}

function dataUrlToInteractionImagePart(dataUrl: string) {
  const { mimeType, base64 } = parseDataUrl(dataUrl);
  if (!mimeType.startsWith('image/')) {
    throw new Failure(`Gemini Omni image references must be images, got ${mimeType}`);
  }
  return { type: 'image', data: base64, mime_type: mimeType };
}

async function omniVideoPart(call: GoogleCall, dataUrl: string, label: string) {
  const name = `morlavex-omni-${label}-${Date.now()}.mp4`;
  const file = await uploadDataUrlToGeminiFile(call, dataUrl, name).catch((cause) => {
    // A Failure already has its own message and is kept; any other error becomes the cause of
    // NOT_SENT.
    throw cause instanceof Failure ? cause : new Failure(NOT_SENT, { ...NEVER_REACHED, cause });
  });
  const { uri, mimeType, mime_type } = file;
  return { type: 'video', uri, mime_type: mimeType ?? mime_type ?? 'video/mp4' };
}

/** The state of an interaction that was created earlier, for a video or a picture. */
export async function getGeminiOmniInteractionRecord({
  interactionId,
  apiKey,
  mediaType = 'video',
}: {
  interactionId: string;
  apiKey: string;
  mediaType?: 'image' | 'video';
}): Promise<ProviderTaskRecord> {
  // An empty id would address the list of interactions instead of one of them.
  if (!interactionId) throw new Failure('Gemini Omni recovery requires an interactionId');
  if (!apiKey) throw new Failure('Gemini Omni recovery requires GEMINI_API_KEY');
  const interaction = await readGeminiInteraction(apiKey, interactionId);
  // The state is read once, without waiting, so the record can still be pending.
  return describeInteraction(interaction, apiKey, mediaType);
}
