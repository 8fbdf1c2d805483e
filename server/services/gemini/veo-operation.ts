import { Failure } from '../../../shared/failure.ts';
import { type Fields, fieldsOf } from '../../../shared/fields.ts';
import type { ProviderTaskRecord } from '../provider-adapter.ts';
import { askGoogle, downloadFromGoogle, googleApiAddress, textOf } from './google-api.ts';
import { type GoogleCall, LONGEST_RECOVERY_MS, soonWithin, withinTimeLimit } from './time-limit.ts';

/** Operations and files are named by whole addresses, or by their paths. */
const addressOf = (name: string) =>
  /^https?:\/\//i.test(name.trim())
    ? name.trim()
    : googleApiAddress(`/v1beta/${name.trim().replace(/^\/+/, '')}`);

export async function readVeoOperation({ apiKey, deadline }: GoogleCall, operationName: string) {
  const { answer } = await askGoogle(addressOf(operationName), {
    headers: { 'x-goog-api-key': apiKey },
    signal: soonWithin(deadline),
    failure: 'Google Veo operation retrieval failed',
    requestSummary: { operationName },
  });
  return answer;
}

/** The answer of a finished operation, whose fields stand in one of two places. */
export function veoResponseOf(operation: Fields) {
  const response = fieldsOf(operation.response);
  return { ...response, ...fieldsOf(response.generateVideoResponse) } as Fields;
}

export function extractVeoOperationMedia(operation: Fields) {
  const { generatedVideos, generated_videos, generatedSamples, generated_samples } =
    veoResponseOf(operation);
  const lists = [generatedVideos, generated_videos, generatedSamples, generated_samples];
  const entry = lists.map((list) => Array.isArray(list) && list[0]).find(Boolean);
  if (!entry) return undefined;
  const media: Fields = { ...entry, ...fieldsOf(entry.video) };
  return {
    uri: textOf(media.uri),
    data: textOf(media.videoBytes) ?? textOf(media.video_bytes) ?? textOf(media.encodedVideo),
  };
}

/** What became of an operation that an earlier request started. */
export async function getGoogleVeoOperationRecord({
  operationName,
  apiKey,
}: {
  operationName: string;
  apiKey: string;
}): Promise<ProviderTaskRecord> {
  if (!operationName) throw new Failure('Google Veo recovery requires an operationName');
  if (!apiKey) throw new Failure('Google Veo recovery requires GEMINI_API_KEY');
  return withinTimeLimit(async (deadline) => {
    const raw = await readVeoOperation({ apiKey, deadline }, operationName);
    if (!raw.done) return { status: 'pending', providerState: 'running', raw };
    if (raw.error) {
      const [message, state] = [fieldsOf(raw.error).message, fieldsOf(raw.error).status].map(
        textOf,
      );
      const errorMessage = message ?? state ?? 'Google Veo operation failed';
      return { status: 'error', providerState: state ?? 'failed', errorMessage, raw };
    }
    const record = { providerState: 'completed', raw };
    const media = extractVeoOperationMedia(raw);
    if (!media) {
      const errorMessage = 'Google Veo operation completed without generated video media';
      return { status: 'error', ...record, errorMessage };
    }
    const videoBuffer = await downloadGoogleVideoMedia({ apiKey, deadline }, media);
    return { status: 'success', ...record, videoBuffer };
  }, LONGEST_RECOVERY_MS);
}

async function downloadGoogleVideoMedia(
  { apiKey, deadline }: GoogleCall,
  { uri, data }: { uri?: string; data?: string },
) {
  if (data) return Buffer.from(data, 'base64');
  if (!uri) throw new Failure('Google Veo completed but returned no video URI or bytes');
  return downloadFromGoogle(addressOf(uri), {
    headers: { 'x-goog-api-key': apiKey },
    signal: deadline,
    failure: 'Google Veo video download failed',
    requestSummary: { uri },
  });
}
