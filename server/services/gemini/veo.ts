import { setTimeout as pause } from 'node:timers/promises';
import { Failure } from '../../../shared/failure.ts';
import { type Fields, fieldsOf } from '../../../shared/fields.ts';
import { fetchGoogleApi, googleApiAddress, payGoogle, textOf, withKey } from './google-api.ts';
import { type GoogleCall, withinTimeLimit } from './time-limit.ts';
import { extractVeoOperationMedia, readVeoOperation, veoResponseOf } from './veo-operation.ts';
import { buildVeoRequest, type VeoRequest } from './veo-request.ts';

const REFRESH_MS = 5000;

export async function generateVeoVideo(request: VeoRequest) {
  const { apiKey, onStatus } = request;
  if (!apiKey) throw new Failure('Gemini API key not configured');
  return withinTimeLimit((deadline) => generate(request, { apiKey, deadline, onStatus }));
}

async function generate(request: VeoRequest, call: GoogleCall) {
  const { model, body, debugAssets, requestSummary } = await buildVeoRequest(request);
  const { prompt, ...images } = body.instances[0]!;
  console.log('Calling Veo API with args:', {
    ...{ model, prompt: String(prompt).slice(0, 100), ...body.parameters },
    ...{ images: Object.keys(images), requestedDuration: request.duration },
  });
  if (Object.keys(debugAssets).length > 0) {
    console.log('[Veo] Normalized debug assets:', debugAssets);
  }
  const createVeoError: CreateVeoError = (message, providerError, cause) => {
    console.error('[Veo] generateVideos request failed:', requestSummary);
    return new Failure(message, { providerError, debugAssets, requestSummary, cause });
  };

  const { onStatus } = call;
  onStatus?.({
    phase: 'submitting',
    label: 'Submitting to Google Veo',
    detail: 'Creating provider task',
  });
  const submitted = await submit(call, model, body).catch((error) => {
    const providerError = serializeProviderError(error);
    const reason = providerError.message ?? 'Unknown Google Veo error';
    throw createVeoError(`Veo generation request failed: ${reason}`, providerError, error);
  });
  const operationName = textOf(submitted.name);
  onStatus?.({
    ...(submitted.done
      ? { phase: 'downloading', label: 'Downloading result', providerState: 'completed' }
      : { phase: 'running', label: 'Waiting on Google Veo', providerState: 'running' }),
    detail: operationName ? 'Veo operation accepted by provider' : 'Provider task is running',
    providerTaskId: operationName,
  });

  const operation = submitted.done ? submitted : await follow(call, operationName);
  return { videoBuffer: await fetchVideo(call, operation, createVeoError), operationName };
}

type CreateVeoError = (message: string, providerError: unknown, cause?: unknown) => Failure;

async function fetchVideo(
  { apiKey, deadline, onStatus }: GoogleCall,
  operation: Fields,
  createVeoError: CreateVeoError,
) {
  if (operation.error) {
    const { message, status } = fieldsOf(operation.error);
    const reason = textOf(message) ?? textOf(status) ?? 'Unknown Veo operation error';
    throw createVeoError(`Veo generation failed: ${reason}`, operation.error);
  }
  const answer = veoResponseOf(operation);
  const media = extractVeoOperationMedia(operation);
  if (!media) throw createVeoError(explainMissingVideo(answer), answer);
  const { uri, data } = media;
  if (!uri) {
    if (data) return Buffer.from(data, 'base64');
    throw createVeoError('No video data in response', answer);
  }
  onStatus?.({
    phase: 'downloading',
    label: 'Downloading result',
    detail: 'Google Veo finished. Fetching video file',
  });
  const response = await fetchGoogleApi(withKey(uri, apiKey), { signal: deadline });
  const { ok, status } = response;
  const bytes = Buffer.from(await response.arrayBuffer());
  if (!ok) throw createVeoError(`Failed to download video from Veo: ${status}`, { status });
  return bytes;
}

/** Sends the one request that costs money. */
async function submit({ apiKey, deadline }: GoogleCall, model: string, body: object) {
  const { answer } = await payGoogle(
    googleApiAddress(`/v1beta/models/${model}:predictLongRunning`),
    {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', 'x-goog-api-key': apiKey },
      body: JSON.stringify(body),
      signal: deadline,
      failure: 'Google answered',
    },
  );
  return answer;
}

/** The few fields of a refusal that hold nothing of the request, and so no key. */
function serializeProviderError(error: unknown): Fields {
  const refusal = fieldsOf(fieldsOf(error).providerError).error;
  const { name, message, status, code, details } = fieldsOf(refusal ?? error);
  return { name, message, status, code, details };
}

async function follow(call: GoogleCall, operationName: string | undefined) {
  if (!operationName) throw new Failure('Google Veo did not name the operation that it started');
  for (let refresh = 1; ; refresh += 1) {
    const seconds = (refresh * REFRESH_MS) / 1000;
    call.onStatus?.({
      phase: 'running',
      label: 'Waiting on Google Veo',
      detail: refresh === 1 ? 'Provider task is running' : `Still running after ${seconds}s`,
      ...{ providerTaskId: operationName, providerState: 'running' },
    });
    await pause(REFRESH_MS, undefined, { signal: call.deadline });
    const operation = await readVeoOperation(call, operationName);
    if (operation.done) return operation;
  }
}

function explainMissingVideo({ raiMediaFilteredCount, raiMediaFilteredReasons }: Fields) {
  if (!(Number(raiMediaFilteredCount) > 0)) return 'No video generated by Veo';
  const reasons = Array.isArray(raiMediaFilteredReasons)
    ? raiMediaFilteredReasons.join(', ')
    : 'Unknown safety filtering reason';
  return `Veo output filtered by safety policy: ${reasons}`;
}
