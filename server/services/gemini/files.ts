import { setTimeout as pause } from 'node:timers/promises';
import { Failure } from '../../../shared/failure.ts';
import { type Fields, fieldsOf } from '../../../shared/fields.ts';
import { splitDataUrl } from '../../utils/data-url.ts';
import { askGoogle, googleApiAddress, textOf, withKey } from './google-api.ts';
import { type GoogleCall, soonWithin } from './time-limit.ts';

const POLL_MS = 5000;
const UPLOAD_POLL_MS = 10_000;
const MOST_POLLS = 121;

export function parseDataUrl(dataUrl: unknown) {
  if (typeof dataUrl !== 'string' || !dataUrl) throw new Failure('Expected a base64 data URL');
  const { type: mimeType, payload: base64 } = splitDataUrl(dataUrl) ?? {};
  if (!mimeType || !base64) throw new Failure('Expected a base64 data URL with a MIME type');
  return { mimeType, base64 };
}

export const googleFileAddress = (id: string, action = '') =>
  googleApiAddress(`/v1beta/files/${encodeURIComponent(id)}${action}`);

/** Some answers hold the file's record under `file`, others are the record. */
const fileIn = (answer: Fields) => fieldsOf(answer.file ?? answer);

const getFileStateName = ({ state }: Fields) => textOf(state) ?? textOf(fieldsOf(state).name);

/** Puts a video where the models can read it. */
export async function uploadDataUrlToGeminiFile(
  call: GoogleCall,
  dataUrl: unknown,
  displayName: string,
): Promise<Fields> {
  const { mimeType, base64 } = parseDataUrl(dataUrl);
  const bytes = Buffer.from(base64, 'base64');
  const { apiKey, deadline: signal, onStatus } = call;
  onStatus?.({
    phase: 'uploading',
    label: 'Uploading source video',
    detail: 'Sending video to Google Files API',
  });

  const requestSummary = { displayName, mimeType, bytes: bytes.length };
  const { headers } = await askGoogle(withKey(googleApiAddress('/upload/v1beta/files'), apiKey), {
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
    ...{ signal, requestSummary },
  });
  const uploadUrl = headers.get('x-goog-upload-url');
  if (!uploadUrl) throw new Failure('Gemini Files API did not return an upload URL');

  const { answer } = await askGoogle(uploadUrl, {
    method: 'POST',
    headers: { 'X-Goog-Upload-Offset': '0', 'X-Goog-Upload-Command': 'upload, finalize' },
    body: bytes,
    failure: 'Gemini Files API upload failed',
    ...{ signal, requestSummary },
  });
  const file = fileIn(answer);
  const state = getFileStateName(file);
  if (state === 'FAILED') {
    const message = 'Gemini Files API failed to process uploaded video';
    throw new Failure(message, { providerError: file, requestSummary });
  }
  if (state !== 'PROCESSING') return file;
  const name = textOf(file.name);
  if (!name) throw new Failure('Gemini Files API did not name the uploaded video');
  return waitForGeminiFileActive(call, name, 'Google video upload', UPLOAD_POLL_MS);
}

export async function waitForGeminiFileActive(
  { apiKey, deadline, onStatus }: GoogleCall,
  name: string,
  label: string,
  pollMs = POLL_MS,
): Promise<Fields> {
  const id = name.replace(/^files\//, '');
  const requestSummary = { fileName: `files/${id}`, label };
  for (let poll = 1; poll <= MOST_POLLS; poll += 1) {
    const { answer } = await askGoogle(withKey(googleFileAddress(id), apiKey), {
      signal: soonWithin(deadline),
      failure: 'Gemini Files API status check failed',
      requestSummary,
    });
    const file = fileIn(answer);
    const state = getFileStateName(file);
    if (state === 'ACTIVE') return file;
    if (state === 'FAILED') {
      const message = `Gemini Files API processing failed for ${label}`;
      throw new Failure(message, { providerError: file, requestSummary });
    }
    onStatus?.({
      phase: 'running',
      label: `Waiting on ${label}`,
      detail: state ? `File state: ${state}` : `File processing poll ${poll}`,
    });
    await pause(pollMs, undefined, { signal: deadline });
  }
  throw new Failure(`Timed out waiting for ${label} to become ACTIVE`);
}
