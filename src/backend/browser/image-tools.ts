import { Failure, messageOf } from '../../../shared/failure.ts';
import { type Fields, fieldsOf, filledTextOf, listOf, textOf } from '../../../shared/fields.ts';
import {
  allowlistedGatewayMetadata,
  gatewayMetadataHeader,
} from '../../../shared/gateway-metadata.ts';
import type { EditedPicture, ImageToolEnvelope } from '../../../shared/image-tool-answers.ts';
import { readMedia } from '../../../shared/managed-media/answers.ts';
import { parseDataUrl, toBlob } from '../../../shared/managed-media/data-urls.ts';
import { inlineImageOf } from '../../../shared/managed-media/images.ts';
import { reported } from '../../../shared/managed-media/reported.ts';
import {
  createReveSourceError,
  normalizeReveError,
  REVE_ERROR_CODES,
} from '../../../shared/reve-errors.ts';
import { pageSettings } from '../page-settings.ts';
import { timeZone } from '../time-zone.ts';
import { browserAccount } from './account.ts';
import { askBackend, parseBackendResponse } from './ask-backend.ts';
import type { BrowserHandlers } from './index.ts';
import { managedSession, onManagedSession } from './managed-session.ts';
import { keepReserved, releaseLeft } from './open-reservations.ts';

interface ImageEdit {
  /** As the gateway calls it. */
  model: string;
  imageDataUrl: string;
  prompt: string;
  params?: Record<string, string>;
}

interface ToolRequest extends ImageEdit {
  idToken: string;
  timezone?: string;
  /** What the result is called in the media history. */
  name: string;
}

const USUAL_EXTENSION =
  'extend this image naturally, preserving subject, lighting, style, and perspective.';
const { INVALID_OUTPUT, TEMPORARILY_UNAVAILABLE } = REVE_ERROR_CODES;

function readyCredential(model: string) {
  const { baseUrl = '', userId = '', providerSessions } = managedSession() ?? {};
  const { apiKey, models = [] } = providerSessions?.reve ?? {};
  const isReady = baseUrl && apiKey && (models.length === 0 || models.includes(model));
  return isReady ? { baseUrl: baseUrl.trim().replace(/\/+$/, ''), apiKey, userId } : undefined;
}

async function credentialFor(model: string, idToken: string, repairScope?: 'reve') {
  if (repairScope || !readyCredential(model)) {
    await browserAccount().ensureManagedProvider(idToken, repairScope);
  }
  const credential = readyCredential(model);
  if (credential) return credential;
  throw createReveSourceError(
    TEMPORARILY_UNAVAILABLE,
    'Managed image credentials are temporarily unavailable.',
  );
}

/** One paid edit by the managed model gateway. */
async function callLiteLLMImageEdit(
  { baseUrl, apiKey, userId }: { baseUrl: string; apiKey: string; userId: string },
  { model, imageDataUrl, prompt, params = {} }: ImageEdit,
  usage: { requestId: string; reservationId: string },
): Promise<EditedPicture> {
  const form = new FormData();
  form.append('model', model);
  form.append('image', toBlob(parseDataUrl(imageDataUrl)), 'image.png');
  form.append('prompt', prompt);
  form.append('response_format', 'b64_json');
  for (const [name, value] of Object.entries(params)) if (value.trim()) form.append(name, value);
  const metadata = {
    app: 'morlavex',
    feature: 'image-tools',
    provider: 'fal',
    user_id: userId,
    model_alias: model,
    usage_request_id: usage.requestId,
    reservation_id: usage.reservationId,
    surface: 'desktop',
  };
  const about = { kind: 'image', model, provider: 'fal', feature: 'image-tools' } as const;
  const getCredential = () => ({ baseUrl, apiKey, userId });
  return reported(about, { getCredential }, async () => {
    form.append('metadata', JSON.stringify(allowlistedGatewayMetadata(metadata)));
    const answer = await fetch(`${baseUrl}/v1/images/edits`, {
      method: 'POST',
      headers: {
        Authorization: `Bearer ${apiKey}`,
        'x-litellm-end-user-id': userId,
        'x-litellm-customer-id': userId,
        'x-litellm-spend-logs-metadata': gatewayMetadataHeader(metadata),
        'x-litellm-tags': 'app:morlavex,feature:image-tools,provider:fal',
      },
      body: form,
    });
    const { data, id } = await parseBackendResponse<Fields>(answer, 'LiteLLM image edit failed');
    return {
      imageDataUrl: await imageResponseToDataUrl(fieldsOf(listOf(data)[0])),
      operationId: filledTextOf(id),
    };
  });
}

async function imageResponseToDataUrl(item: Fields) {
  const inline = inlineImageOf(item);
  if (inline) return inline;
  const url = textOf(item.url);
  if (!url) throw createReveSourceError(INVALID_OUTPUT, 'LiteLLM image edit returned no image.');
  try {
    return await readMedia(await fetch(url), 'image', 'It is no image');
  } catch (error) {
    const { statusCode } = fieldsOf(error);
    const reason = `Failed to download edited image (${statusCode ?? messageOf(error)}).`;
    throw createReveSourceError(INVALID_OUTPUT, reason, { statusCode });
  }
}

function askForUsage(
  { idToken, timezone }: Pick<ToolRequest, 'idToken' | 'timezone'>,
  path: string,
  body: object,
) {
  return fetch(`${pageSettings.cloudBaseUrl}/managed/usage/reservations${path}`, {
    method: 'POST',
    headers: {
      Authorization: `Bearer ${idToken}`,
      'Content-Type': 'application/json',
      ...(timezone && { 'X-Morlavex-Timezone': timezone }),
    },
    body: JSON.stringify(body),
  });
}

/** Answers whether the use is given back. */
const releaseAs =
  (person: Pick<ToolRequest, 'idToken' | 'timezone'>) => async (reservationId: string) => {
    const path = `/${encodeURIComponent(reservationId)}/release`;
    const answer = await askForUsage(person, path, {}).catch(() => undefined);
    return answer?.ok || answer?.status === 404;
  };

/** Counts one use, and gives it back when it brings nothing. */
async function runTool({ idToken, timezone, name, ...edit }: ToolRequest) {
  const { model } = edit;
  const person = { idToken, timezone };
  const requestId = crypto.randomUUID();
  try {
    const credential = await credentialFor(model, idToken);
    const use = { requestId, feature: 'image-tools', provider: 'fal', model, units: 1 };
    const { reservationId } = await parseBackendResponse<{ reservationId?: string }>(
      await askForUsage(person, '', use),
      'Failed to reserve Reve usage',
    );
    if (!reservationId) throw new Failure('The reservation has no id');
    const usage = { requestId, reservationId };
    const work = async () => {
      const picture = await callLiteLLMImageEdit(credential, edit, usage).catch(async (error) => {
        if (error.statusCode !== 401) throw error;
        return callLiteLLMImageEdit(await credentialFor(model, idToken, 'reve'), edit, usage);
      });
      await askBackend('/api/assets/images', {
        body: { data: picture.imageDataUrl, prompt: name },
        fallback: 'Failed to save asset history item',
      }).catch((error) => {
        console.warn('[AI Image Tool] The result is not in the history:', messageOf(error));
      });
      return picture;
    };
    const picture = await keepReserved(reservationId, work, releaseAs(person));
    return { ...picture, usageRequestId: requestId, usageReservationId: reservationId };
  } catch (error) {
    throw Object.assign(error as Error, { requestId });
  }
}

onManagedSession(async () => {
  const idToken = await browserAccount().idToken();
  if (idToken) await releaseLeft(releaseAs({ idToken, ...timeZone() }));
});

async function answer(request: ToolRequest): Promise<ImageToolEnvelope> {
  try {
    return { ok: true, data: await runTool(request) };
  } catch (thrown) {
    const { technicalMessage, details, ...error } = normalizeReveError(thrown);
    const { code, statusCode, requestId } = error;
    console.error('[AI Image Tool]', { code, statusCode, requestId, technicalMessage, details });
    return { ok: false, error };
  }
}

/** The tools of the image editor that a service does. */
export const imageToolHandlers: BrowserHandlers = {
  'remove-background': (request) =>
    answer({ ...request, model: 'fal-remove-background', prompt: '', name: 'Remove Background' }),
  upscale: (request) =>
    answer({ ...request, model: 'fal-upscale-crisp', prompt: '', name: 'Crisp upscale' }),
  outpaint: ({ targetAspectRatio, prompt, ...request }) =>
    answer({
      ...request,
      model: 'fal-outpaint-bria',
      prompt: `morlavex_target_aspect_ratio:${targetAspectRatio}\n${prompt?.trim() || USUAL_EXTENSION}`,
      params: { target_aspect_ratio: targetAspectRatio },
      name: prompt?.trim() || 'Outpaint',
    }),
};
