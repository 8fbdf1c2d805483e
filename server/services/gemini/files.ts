/*
 * Uploads videos to Google's file store and reads the records of stored files. An upload takes two
 * requests: the first announces size and type and yields an upload address, the second sends the
 * bytes there. If the answer says that the file is still being processed, its state is polled
 * until it is active, has failed or time runs out. The steps share one `GoogleCall`, which carries
 * the key, the callbacks and the time limit.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { Failure } from '../../../shared/failure.ts';
import { type Fields, fieldsOf, filledTextOf } from '../../../shared/fields.ts';
import type { OrderWatch } from '../../../shared/services/paid-request.ts';
import { parseDataUrl } from '../../utils/data-url.ts';
import {
  askGoogle,
  googleApiAddress,
  readFromGoogle,
  sendToGoogle,
  withKey,
} from './google-api.ts';

const POLL_MS = 10_000;
/**
 * A pause follows each poll, so 121 polls last at least 121 × 10 s = 1210 s, a little over 20
 * minutes, unless the deadline comes first.
 */
const MOST_POLLS = 121;
const UPLOAD = 'Google video upload';

/** The key, the callbacks and the time limit that all steps of a Google request share. */
export interface GoogleCall extends OrderWatch {
  apiKey: string;
  /** Aborted at the time limit for the whole order, including uploads. */
  deadline?: AbortSignal;
}

/**
 * Takes the id without `files/`, since encoding would turn that slash into `%2F`. The action is
 * appended as it is, so it must bring its own separator.
 */
export const googleFileAddress = (id: string, action = '') =>
  googleApiAddress(`/v1beta/files/${encodeURIComponent(id)}${action}`);

/** The file's record and state. In some answers the record is in the field `file`. */
function fileIn(answer: Fields) {
  const file = fieldsOf(answer.file ?? answer);
  // Accepts the state as plain text or as an object with a name: 'ACTIVE' and { name: 'ACTIVE' }
  // give the same result.
  return { file, state: filledTextOf(file.state) ?? filledTextOf(fieldsOf(file.state).name) };
}

export async function readGeminiFile(apiKey: string, id: string, label: string) {
  const failure = 'Gemini Files API status check failed';
  const requestSummary = { fileName: `files/${id}`, label };
  return fileIn(await readFromGoogle(googleFileAddress(id), apiKey, { failure, requestSummary }));
}

/** Uploads a video to Google, so that the models can read it. */
export async function uploadDataUrlToGeminiFile(
  call: GoogleCall,
  dataUrl: unknown,
  displayName: string,
): Promise<Fields> {
  const { mimeType, base64 } = parseDataUrl(dataUrl);
  const bytes = Buffer.from(base64, 'base64');
  const { apiKey, deadline, cancelSignal, onStatus } = call;
  // A missing signal becomes an empty list, which `flat` removes. With neither signal given, the
  // combined one never aborts.
  const signal = AbortSignal.any([deadline ?? [], cancelSignal ?? []].flat());
  onStatus?.({
    phase: 'uploading',
    isOrdered: false,
    label: 'Uploading source video',
    detail: 'Sending video to Google Files API',
  });

  const requestSummary = { displayName, mimeType, bytes: bytes.length };
  // Only announces the video: the length header counts the decoded bytes to come, not this JSON
  // body. `askGoogle` would not do here, because the upload address comes in a header and
  // `askGoogle` returns only the body's fields.
  const { headers } = await sendToGoogle(
    withKey(googleApiAddress('/upload/v1beta/files'), apiKey),
    {
      method: 'POST',
      headers: {
        'Content-Type': 'application/json',
        'X-Goog-Upload-Protocol': 'resumable',
        'X-Goog-Upload-Command': 'start',
        'X-Goog-Upload-Header-Content-Length': String(bytes.length),
        'X-Goog-Upload-Header-Content-Type': mimeType,
        'X-Goog-Upload-File-Name': displayName,
      },
      body: JSON.stringify({ file: { display_name: displayName } }),
      failure: 'Gemini Files API upload start failed',
      signal,
      requestSummary,
    },
  );
  const uploadUrl = headers.get('x-goog-upload-url');
  if (!uploadUrl) throw new Failure('Gemini Files API did not return an upload URL');

  const answer = await askGoogle(uploadUrl, {
    method: 'POST',
    headers: { 'X-Goog-Upload-Offset': '0', 'X-Goog-Upload-Command': 'upload, finalize' },
    body: bytes,
    failure: 'Gemini Files API upload failed',
    signal,
    requestSummary,
  });
  const { file, state } = fileIn(answer);
  if (state === 'FAILED') {
    const message = 'Gemini Files API failed to process uploaded video';
    throw new Failure(message, { providerError: file, requestSummary });
  }
  // Only PROCESSING leads to polling. A record with another state, or with none, is returned as it
  // is.
  if (state !== 'PROCESSING') return file;
  const name = filledTextOf(file.name);
  if (!name) throw new Failure('Gemini Files API did not name the uploaded video');
  // Turns 'files/abc' into 'abc', the form that `googleFileAddress` expects.
  return waitForGeminiFileActive(call, name.replace(/^files\//, ''));
}

/**
 * Reads before it pauses, so a file that is already active is returned without delay. The deadline
 * is checked before each poll, and passing it ends in the same timeout error as running out of
 * polls.
 */
async function waitForGeminiFileActive({ apiKey, deadline, onStatus }: GoogleCall, id: string) {
  for (let poll = 1; poll <= MOST_POLLS && !deadline?.aborted; poll += 1) {
    const { file, state } = await readGeminiFile(apiKey, id, UPLOAD);
    if (state === 'ACTIVE') return file;
    if (state === 'FAILED') {
      const requestSummary = { fileName: `files/${id}`, label: UPLOAD };
      const message = `Gemini Files API processing failed for ${UPLOAD}`;
      throw new Failure(message, { providerError: file, requestSummary });
    }
    onStatus?.({
      phase: 'running',
      label: `Waiting on ${UPLOAD}`,
      detail: state ? `File state: ${state}` : `File processing poll ${poll}`,
    });
    await pause(POLL_MS);
  }
  throw new Failure(`Timed out waiting for ${UPLOAD} to become ACTIVE`);
}
