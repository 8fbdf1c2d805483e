import { setTimeout as sleep } from 'node:timers/promises';
import { cutText } from '../../../shared/cut-text.ts';
import type { Failure } from '../../../shared/failure.ts';
import { type Fields, fieldsOf, filledTextOf, textOf } from '../../../shared/fields.ts';
import { followTask, taskEnded } from '../../../shared/services/follow-task.ts';
import { CONTENT_REFUSED } from '../../../shared/services/refusals.ts';
import type { ProviderTaskRecord } from '../providers/provider-adapter.ts';
import { mediaOfTask } from '../providers/task-media.ts';
import { type GoogleCall, googleFileAddress, readGeminiFile } from './files.ts';
import {
  googleApiAddress,
  locateResult,
  readFromGoogle,
  readTaskStartingWith,
  sendPaidGoogleRequest,
} from './google-api.ts';

const GEMINI_INTERACTIONS_URL = '/v1beta/interactions';
const VIDEO_OUTPUT = 'Google video output';
/**
 * The longest wait for the file. The work itself is done when the order is answered; Google only
 * has to provide the file.
 */
const LONGEST_WAIT_MS = 4 * 60_000;
const POLL_MS = 5000;

/**
 * Sends the paid request. Its answer contains the finished result, or the place where it will be.
 */
export const postGeminiInteraction = (
  { apiKey, deadline: signal, onStatus, cancelSignal }: GoogleCall,
  body: object,
  requestSummary: object,
) =>
  sendPaidGoogleRequest(GEMINI_INTERACTIONS_URL, {
    apiKey,
    body,
    signal,
    onStatus,
    cancelSignal,
    requestSummary,
    failure: 'Gemini Interactions request failed',
  });

/**
 * Whether the order was refused because the earlier interaction that it continues is gone. Google
 * keeps interactions for 1 to 55 days, and only for the account that made them. The refusal costs
 * nothing.
 */
export const isInteractionMissing = (error: unknown) =>
  [400, 404].includes(Number((error as Failure).httpStatus));

export const readGeminiInteraction = (apiKey: string, interactionId: string) =>
  readFromGoogle(
    googleApiAddress(`${GEMINI_INTERACTIONS_URL}/${encodeURIComponent(interactionId)}`),
    apiKey,
    {
      failure: 'Gemini interaction retrieval failed',
      requestSummary: { interactionId },
    },
  );

/**
 * Waits until the result of an interaction is available. `noMedia` is the error message when there
 * is none.
 */
export async function followInteraction(
  interaction: Fields,
  { apiKey, onStatus }: GoogleCall,
  mediaType: 'image' | 'video',
  noMedia: string,
) {
  const id = filledTextOf(interaction.id);
  const read = readTaskStartingWith(interaction, async () =>
    id ? readGeminiInteraction(apiKey, id) : interaction,
  );
  const task = await followTask(async () => describeInteraction(await read(), apiKey, mediaType), {
    service: 'Google',
    limitMs: LONGEST_WAIT_MS,
    pauseMs: POLL_MS,
    sleep,
    describeEnd({ providerError, raw }) {
      const words = providerError ? '' : wordsIn(fieldsOf(raw));
      return words ? answeredInWords(noMedia, words) : taskEnded(noMedia, { providerError });
    },
    onPending: ({ providerState }, round) =>
      onStatus?.({
        phase: 'running',
        label: `Waiting on ${VIDEO_OUTPUT}`,
        detail: providerState ? `File state: ${providerState}` : `File processing poll ${round}`,
      }),
  });
  return mediaOfTask(mediaType, task)[0]!;
}

const listOf = (value: unknown) => (Array.isArray(value) ? value.map(fieldsOf) : []);

/**
 * The picture or video that an interaction made, as base64 `data` or as `uri`. The steps also
 * contain the user's inputs and earlier results, so only the steps after the last input count.
 */
export function extractInteractionMedia(
  interaction: Fields,
  mediaType: 'image' | 'video',
): Fields | undefined {
  const direct =
    interaction[`output_${mediaType}`] ??
    interaction[mediaType === 'video' ? 'outputVideo' : 'outputImage'];
  if (direct) return fieldsOf(direct);
  const steps = listOf(interaction.steps);
  const made = steps
    .slice(steps.findLastIndex(({ type }) => type === 'user_input') + 1)
    .filter(({ type }) => type === 'model_output')
    .flatMap(({ content }) => listOf(content));
  return [...listOf(interaction.outputs), ...made].findLast(
    ({ type, mime_type, mimeType }) =>
      type === mediaType || String(mime_type ?? mimeType).startsWith(`${mediaType}/`),
  );
}

const MOST_WORDS = 200;

/**
 * The error for a model that has only written something. It was paid for that, and would answer the same
 * prompt in the same way.
 */
export const answeredInWords = (noMedia: string, words: string) =>
  taskEnded(`${noMedia}. It said: ${cutText(words, MOST_WORDS)}`, { code: CONTENT_REFUSED });

/** The text that the model wrote instead of making something. */
const wordsIn = ({ steps }: Fields) =>
  listOf(steps)
    .filter(({ type }) => type === 'model_output')
    .flatMap(({ content }) => listOf(content).map(({ text }) => textOf(text)))
    .join(' ')
    .trim();

export const UNFINISHED = ['in_progress', 'requires_action', 'queued'];
const FAILED = ['failed', 'cancelled'];
const CUT_SHORT = ['incomplete', 'budget_exceeded'];

/** The state of an interaction and of the file that it made. */
export async function describeInteraction(
  raw: Fields,
  apiKey: string,
  mediaType: 'image' | 'video',
): Promise<ProviderTaskRecord> {
  const providerState = filledTextOf(raw.status) ?? 'completed';
  if (UNFINISHED.includes(providerState)) return { status: 'pending', providerState, raw };
  const media = extractInteractionMedia(raw, mediaType);
  if ((media?.data || media?.uri) && !FAILED.includes(providerState)) {
    return { providerState, raw, ...(await locate(media, apiKey, mediaType)) };
  }
  if (providerState === 'completed') {
    const errorMessage = `Gemini Omni interaction completed without ${mediaType} media`;
    return { status: 'error', providerState, errorMessage, raw };
  }
  if (![...FAILED, ...CUT_SHORT].includes(providerState)) {
    return { status: 'pending', providerState, raw };
  }
  const providerError = raw.error ?? listOf(raw.errors)[0];
  const reason = filledTextOf(fieldsOf(providerError).message) ?? filledTextOf(providerError);
  const errorMessage = reason ?? `Gemini Omni interaction ${providerState}`;
  return { status: 'error', providerState, errorMessage, providerError, raw };
}

async function locate(
  media: Fields,
  apiKey: string,
  mediaType: 'image' | 'video',
): Promise<ProviderTaskRecord> {
  const data = filledTextOf(media.data);
  if (data) return { status: 'success', [`${mediaType}Buffer`]: Buffer.from(data, 'base64') };
  const uri = String(media.uri);
  const [, fileId] = /files\/([^/:?]+)/.exec(uri) ?? [];
  if (!fileId) return { status: 'success', ...(await locateResult(uri, apiKey)) };
  const { file, state } = await readGeminiFile(apiKey, fileId, VIDEO_OUTPUT);
  if (state === 'FAILED') {
    const errorMessage = `Gemini Files API processing failed for ${VIDEO_OUTPUT}`;
    return { status: 'error', errorMessage, providerError: file };
  }
  if (state !== 'ACTIVE') return { status: 'pending', providerState: state };
  const address = googleFileAddress(fileId, ':download?alt=media');
  return { status: 'success', ...(await locateResult(address, apiKey)) };
}
