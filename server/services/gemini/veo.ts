/*
 * Orders one clip from Veo and waits for it. The request is built first, then submitted, and the
 * operation name from the answer is used to ask for the state until the task ends or the wait is
 * over. Progress is reported through onStatus along the way. Failures carry the debug assets and
 * the request summary, so that a failed run can be traced to what was sent.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { Failure, messageOf } from '../../../shared/failure.ts';
import { type Fields, fieldsOf, filledTextOf } from '../../../shared/fields.ts';
import { followTask, taskEnded } from '../../../shared/services/follow-task.ts';
import { ANSWER_LOST, requireOrdered } from '../../../shared/services/paid-request.ts';
import { mediaOfTask } from '../providers/task-media.ts';
import { readTaskStartingWith, sendPaidGoogleRequest } from './google-api.ts';
import {
  describeVeoOperation,
  extractVeoOperationMedia,
  readVeoOperation,
  veoResponseOf,
} from './veo-operation.ts';
import { buildVeoRequest, type VeoRequest } from './veo-request.ts';

const REFRESH_MS = 5000;
/** The longest wait for a task. Recovery takes care of longer ones. */
const LONGEST_WAIT_MS = 15 * 60_000;

export async function generateVeoVideo(request: VeoRequest) {
  const { apiKey, onStatus, cancelSignal } = request;
  // Checked before the pictures are prepared, so a missing key costs no work and saves no debug
  // files.
  if (!apiKey) throw new Failure('Gemini API key not configured');
  const { model, body, debugAssets, requestSummary } = await buildVeoRequest(request);
  // Parts the prompt from the pictures, so that the log shows only the names of the picture fields
  // and not their base64 data.
  const { prompt, ...images } = body.instances[0]!;
  console.log('Calling Veo API with args:', {
    model,
    prompt: String(prompt).slice(0, 100),
    ...body.parameters,
    images: Object.keys(images),
    requestedDuration: request.duration,
  });
  if (Object.keys(debugAssets).length > 0) {
    console.log('[Veo] Normalized debug assets:', debugAssets);
  }

  onStatus?.({
    phase: 'submitting',
    label: 'Submitting to Google Veo',
    detail: 'Creating provider task',
  });
  const submitted = await sendPaidGoogleRequest(`/v1beta/models/${model}:predictLongRunning`, {
    apiKey,
    body,
    onStatus,
    cancelSignal,
    replacementModel: 'Gemini Omni 1.1',
    failure: 'Google answered',
  }).catch((error: Failure) => {
    console.error('[Veo] generateVideos request failed:', messageOf(error), requestSummary);
    // Without an answer from the provider there is nothing to add, so the error goes on unchanged.
    if (!error.providerError) throw error;
    const providerError = serializeProviderError(error);
    const { code, statusCode, httpStatus } = error;
    const reason = providerError.message ?? 'Unknown Google Veo error';
    const details = {
      code,
      statusCode,
      httpStatus,
      providerError,
      debugAssets,
      requestSummary,
      cause: error,
    };
    const said = messageOf(error);
    // Keeps the message if it already contains the reason or says that the answer was lost;
    // otherwise the reason is put behind a general sentence. The template turns a reason that
    // isn't text into text for the comparison.
    const isTold = code === ANSWER_LOST || said.includes(`${reason}`);
    throw new Failure(isTold ? said : `Veo generation request failed: ${reason}`, details);
  });
  // Every later read needs this name, and so does the caller, who gets it back with the media.
  const operationName = requireOrdered(
    filledTextOf(submitted.name),
    'Google Veo did not name the clip that it started.',
  );
  onStatus?.({
    ...(submitted.done
      ? { phase: 'downloading', label: 'Downloading result', providerState: 'completed' }
      : { phase: 'running', label: 'Waiting on Google Veo', providerState: 'running' }),
    detail: 'Veo operation accepted by provider',
    providerTaskId: operationName,
  });

  // The submitted answer goes in as the starting point, since an operation may already be done
  // when it is accepted.
  const read = readTaskStartingWith(submitted, () => readVeoOperation(apiKey, operationName));
  const task = await followTask(async () => describeVeoOperation(await read(), apiKey), {
    service: 'Google Veo',
    limitMs: LONGEST_WAIT_MS,
    pauseMs: REFRESH_MS,
    sleep,
    // Builds the failure from the raw operation rather than from the task's own message, because
    // the raw fields also tell whether a filter held the video back.
    describeEnd({ raw }) {
      const [message, providerError] = explainEnd(fieldsOf(raw));
      return taskEnded(message, { providerError, debugAssets, requestSummary });
    },
    onPending(_, refresh) {
      // Counts the pauses, not the time of the requests themselves: refresh 3 is reported as 15s.
      const seconds = (refresh * REFRESH_MS) / 1000;
      onStatus?.({
        phase: 'running',
        label: 'Waiting on Google Veo',
        detail: refresh === 1 ? 'Provider task is running' : `Still running after ${seconds}s`,
        providerTaskId: operationName,
        providerState: 'running',
      });
    },
  });
  const [media] = mediaOfTask('video', task);
  // Only a result with an address still has to be fetched; one that came as a buffer skips this
  // status.
  if ('url' in media!) {
    onStatus?.({
      phase: 'downloading',
      label: 'Downloading result',
      detail: 'Google Veo finished. Fetching video file',
    });
  }
  return { media: media!, operationName };
}

/** The fields of Google's error that can't contain parts of the request, and so no key. */
function serializeProviderError({ providerError }: Failure): Fields {
  // Picks named fields instead of copying the whole object, so an unexpected field is left out.
  const { name, message, status, code, details } = fieldsOf(fieldsOf(providerError).error);
  return { name, message, status, code, details };
}

/** The message and the details for a finished operation without a video. */
function explainEnd(operation: Fields): [string, unknown] {
  const { error } = operation;
  if (error) {
    const { message, status } = fieldsOf(error);
    const reason = filledTextOf(message) ?? filledTextOf(status) ?? 'Unknown Veo operation error';
    return [`Veo generation failed: ${reason}`, error];
  }
  const answer = veoResponseOf(operation);
  // An entry was listed, even if it has neither an address nor data. That differs from an answer
  // that lists no video at all.
  if (extractVeoOperationMedia(operation)) return ['No video data in response', answer];
  const { raiMediaFilteredCount, raiMediaFilteredReasons } = answer;
  // Written as a negation because a missing count becomes NaN, which is not greater than 0 and so
  // ends here as well. A count given as the text "2" still works.
  if (!(Number(raiMediaFilteredCount) > 0)) return ['No video generated by Veo', answer];
  const reasons = Array.isArray(raiMediaFilteredReasons)
    ? raiMediaFilteredReasons.join(', ')
    : 'Unknown safety filtering reason';
  return [`Veo output filtered by safety policy: ${reasons}`, answer];
}
