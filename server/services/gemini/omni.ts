import { Failure } from '../../../shared/failure.ts';
import { type Fields, fieldsOf } from '../../../shared/fields.ts';
import type { ProviderGeneration, ProviderTaskRecord } from '../provider-adapter.ts';
import {
  googleFileAddress,
  parseDataUrl,
  uploadDataUrlToGeminiFile,
  waitForGeminiFileActive,
} from './files.ts';
import { downloadFromGoogle, textOf, withKey } from './google-api.ts';
import {
  extractInteractionMedia,
  postGeminiInteraction,
  readGeminiInteraction,
} from './interactions.ts';
import {
  GEMINI_OMNI_MODEL,
  type GeminiOmniRequest,
  planGeminiOmniRequest,
} from './omni-request.ts';
import { type GoogleCall, LONGEST_RECOVERY_MS, withinTimeLimit } from './time-limit.ts';

const NO_VIDEO = 'Gemini Omni response did not include video data or a video URI';
const UNFINISHED = ['in_progress', 'requires_action', 'queued'];

export function generateGeminiOmniVideo(request: GeminiOmniRequest) {
  const { apiKey, onStatus } = request;
  return withinTimeLimit((deadline) => generate(request, { apiKey, deadline, onStatus }));
}

async function generate(request: GeminiOmniRequest, call: GoogleCall) {
  const { onStatus } = call;
  const plan = planGeminiOmniRequest(request);
  const { task, previousInteractionId, responseFormat, requestSummary } = plan;
  const body = {
    model: GEMINI_OMNI_MODEL,
    input: await inputOf(plan, call),
    response_format: responseFormat,
    ...(previousInteractionId
      ? { previous_interaction_id: previousInteractionId }
      : { generation_config: { video_config: { task } } }),
  };
  onStatus?.({
    phase: 'submitting',
    label: 'Submitting to Gemini Omni',
    detail: `Creating ${task.replaceAll('_', ' ')} interaction`,
  });
  console.log('[Gemini Omni] Calling Interactions API:', requestSummary);
  const interaction = await postGeminiInteraction(call, body, requestSummary);

  const interactionId = textOf(interaction.id);
  const state = textOf(interaction.status) ?? 'completed';
  onStatus?.({
    phase: 'downloading',
    label: 'Downloading result',
    detail: 'Gemini Omni interaction created. Fetching video file',
    ...{ providerTaskId: interactionId, providerState: state },
  });
  const media = extractInteractionMedia(interaction, 'video');
  if (!media) {
    // What is under way is paid for: reported as a wait that ran out, it is left to recovery.
    const cause = UNFINISHED.includes(state)
      ? new Failure(`The interaction is ${state}`, { code: 'ETIMEDOUT' })
      : undefined;
    throw new Failure(NO_VIDEO, { cause, providerError: interaction.error });
  }
  const videoBuffer = await downloadGeminiInteractionMedia(call, media);
  return {
    videoBuffer,
    interactionId,
    providerGeneration: interactionId ? describe(interactionId) : undefined,
  };
}

const describe = (interactionId: string): ProviderGeneration => ({
  ...{ providerId: 'google', modelId: 'gemini-omni', apiModelId: GEMINI_OMNI_MODEL },
  ...{ providerTaskId: interactionId, providerTaskKind: 'interactions', interactionId },
  ...{ statefulEditable: true, generatedAt: new Date().toISOString() },
});

async function inputOf(
  { task, text, images, videos, sourceVideo }: ReturnType<typeof planGeminiOmniRequest>,
  call: GoogleCall,
) {
  const parts: object[] = images.map(dataUrlToInteractionImagePart);
  if (sourceVideo) parts.push(await omniVideoPart(call, sourceVideo, task));
  for (const [index, video] of videos.entries()) {
    parts.push(await omniVideoPart(call, video, `ref-${index + 1}`));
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
  const { uri, mimeType, mime_type } = await uploadDataUrlToGeminiFile(call, dataUrl, name);
  return { type: 'video', uri, mime_type: mimeType ?? mime_type ?? 'video/mp4' };
}

async function downloadGeminiInteractionMedia(call: GoogleCall, media: Fields) {
  const [data, uri] = [textOf(media.data), textOf(media.uri)];
  if (data) return Buffer.from(data, 'base64');
  if (!uri) throw new Failure(NO_VIDEO);

  const { apiKey, deadline, onStatus } = call;
  const [, fileId] = /files\/([^/:?]+)/.exec(uri) ?? [];
  if (fileId) await waitForGeminiFileActive(call, fileId, 'Google video output');
  onStatus?.({
    phase: 'downloading',
    label: 'Downloading result',
    detail: 'Gemini Omni finished. Fetching video file',
  });
  const address = fileId ? googleFileAddress(fileId, ':download?alt=media') : uri;
  return downloadFromGoogle(withKey(address, apiKey), {
    signal: deadline,
    failure: 'Failed to download Gemini Omni video',
    requestSummary: { uri },
  });
}

/** What became of an interaction that an earlier request created: a clip, or a picture's one. */
export async function getGeminiOmniInteractionRecord({
  interactionId,
  apiKey,
  mediaType = 'video',
}: {
  interactionId: string;
  apiKey: string;
  mediaType?: 'image' | 'video';
}): Promise<ProviderTaskRecord> {
  if (!interactionId) throw new Failure('Gemini Omni recovery requires an interactionId');
  if (!apiKey) throw new Failure('Gemini Omni recovery requires GEMINI_API_KEY');
  return withinTimeLimit(async (deadline) => {
    const call = { apiKey, deadline };
    const raw = await readGeminiInteraction(call, interactionId);
    const providerState = textOf(raw.status) ?? 'completed';
    const record = { providerState, raw };
    if (UNFINISHED.includes(providerState)) return { status: 'pending', ...record };
    if (providerState === 'failed' || providerState === 'cancelled') {
      const reason = textOf(fieldsOf(raw.error).message) ?? textOf(raw.error);
      const errorMessage = reason ?? `Gemini Omni interaction ${providerState}`;
      return { status: 'error', ...record, errorMessage };
    }
    const media = extractInteractionMedia(raw, mediaType);
    if (media) {
      const bytes = await downloadGeminiInteractionMedia(call, media);
      return { status: 'success', ...record, [`${mediaType}Buffer`]: bytes };
    }
    if (providerState !== 'completed') return { status: 'pending', ...record };
    const errorMessage = `Gemini Omni interaction completed without ${mediaType} media`;
    return { status: 'error', ...record, errorMessage };
  }, LONGEST_RECOVERY_MS);
}
