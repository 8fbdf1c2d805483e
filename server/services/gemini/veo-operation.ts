/*
 * Reads a Google Veo operation and turns its raw answer into a task record: pending, error or
 * success. A first order and a later recovery both go through describeVeoOperation, so they judge
 * the same answer alike. Media found in the answer becomes a buffer directly, while a bare address
 * is first passed to locateResult with the key.
 */
import { Failure } from '../../../shared/failure.ts';
import { type Fields, fieldsOf, filledTextOf } from '../../../shared/fields.ts';
import type { ProviderTaskRecord } from '../providers/provider-adapter.ts';
import { googleApiAddress, locateResult, readFromGoogle } from './google-api.ts';

/**
 * The address of an operation or a file, which Google names either by its address or by its path.
 */
const addressOf = (name: string) =>
  /^https?:\/\//i.test(name.trim())
    ? name.trim()
    : googleApiAddress(`/v1beta/${name.trim().replace(/^\/+/, '')}`);

export const readVeoOperation = (apiKey: string, operationName: string) =>
  readFromGoogle(addressOf(operationName), apiKey, {
    failure: 'Google Veo operation retrieval failed',
    requestSummary: { operationName },
  });

/** The result fields of a finished operation, which Google puts in one of two places. */
export function veoResponseOf(operation: Fields) {
  const response = fieldsOf(operation.response);
  // Fields of the nested object win over equally named outer ones.
  return { ...response, ...fieldsOf(response.generateVideoResponse) } as Fields;
}

export function extractVeoOperationMedia(operation: Fields) {
  const { generatedVideos, generated_videos, generatedSamples, generated_samples } =
    veoResponseOf(operation);
  const lists = [generatedVideos, generated_videos, generatedSamples, generated_samples];
  // An empty list gives undefined here, so the search goes on: with generatedVideos [] and one
  // entry in generated_samples, that entry is taken. Only the first video of a list counts.
  const entry = lists.map((list) => Array.isArray(list) && list[0]).find(Boolean);
  if (!entry) return undefined;
  // The media fields may stand in the entry itself or under its video, and those under video win.
  const media: Fields = { ...entry, ...fieldsOf(entry.video) };
  return {
    uri: filledTextOf(media.uri),
    data:
      filledTextOf(media.videoBytes) ??
      filledTextOf(media.video_bytes) ??
      filledTextOf(media.encodedVideo),
  };
}

/** The state of an operation. */
export async function describeVeoOperation(
  raw: Fields,
  apiKey: string,
): Promise<ProviderTaskRecord> {
  // This comes first, so an error is looked at only once the operation is done.
  if (!raw.done) return { status: 'pending', providerState: 'running', raw };
  if (raw.error) {
    const { message, status } = fieldsOf(raw.error);
    const providerState = filledTextOf(status) ?? 'failed';
    const errorMessage =
      filledTextOf(message) ?? filledTextOf(status) ?? 'Google Veo operation failed';
    return { status: 'error', providerState, errorMessage, raw };
  }
  const record = { providerState: 'completed', raw };
  const { uri, data } = extractVeoOperationMedia(raw) ?? {};
  // Embedded data goes before an address, which saves a further request when both are there.
  if (data) return { status: 'success', ...record, videoBuffer: Buffer.from(data, 'base64') };
  if (uri) return { status: 'success', ...record, ...(await locateResult(addressOf(uri), apiKey)) };
  const errorMessage = 'Google Veo operation completed without generated video media';
  return { status: 'error', ...record, errorMessage };
}

/** The state of an operation that was started earlier. */
export async function getGoogleVeoOperationRecord({
  operationName,
  apiKey,
}: {
  operationName: string;
  apiKey: string;
}): Promise<ProviderTaskRecord> {
  // Both checks run before any request is made, so a missing value fails with its own message.
  if (!operationName) throw new Failure('Google Veo recovery requires an operationName');
  if (!apiKey) throw new Failure('Google Veo recovery requires GEMINI_API_KEY');
  return describeVeoOperation(await readVeoOperation(apiKey, operationName), apiKey);
}
