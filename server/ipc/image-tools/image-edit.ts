/*
 * Sends one picture and a prompt to the gateway's edit endpoint and returns the edited picture as
 * a data URL. The model is checked first, then the form is filled, encoded and posted. The answer
 * holds the picture itself or a URL, which is downloaded in a second request. Whatever arrives is
 * then recognised by its bytes. Refusals and unusable pictures become Reve source errors.
 */
import { messageOf } from '../../../shared/failure.ts';
import { asObject, type Fields, fieldsOf, listOf, textOf } from '../../../shared/fields.ts';
import {
  allowlistedGatewayMetadata,
  gatewayMetadataHeader,
} from '../../../shared/gateway-metadata.ts';
import type { EditedPicture } from '../../../shared/image-tool-answers.ts';
import { readMedia } from '../../../shared/managed-media/answers.ts';
import { parseDataUrl, toBlob } from '../../../shared/managed-media/data-urls.ts';
import { encode } from '../../../shared/managed-media/gateway.ts';
import { inlineImageOf } from '../../../shared/managed-media/images.ts';
import { reported } from '../../../shared/managed-media/reported.ts';
import { recogniseMedia } from '../../../shared/media-types.ts';
import { createReveSourceError, REVE_ERROR_CODES } from '../../../shared/reve-errors.ts';
import {
  parseJsonOrText,
  responseErrorCode,
  responseErrorMessage,
} from '../../../shared/services/http.ts';
import type { ManagedCredential } from '../../services/providers/managed-provider-credentials.ts';
import { readDataUrl } from '../../utils/data-url.ts';
import { askService } from '../managed-media-relay.ts';

export interface ImageEdit {
  /** As the gateway calls it. */
  model: string;
  imageDataUrl: string;
  prompt: string;
  params?: Record<string, string>;
}

/**
 * Both ids travel in the metadata of the request, in the form as well as in a header.
 */
interface Usage {
  requestId: string;
  reservationId: string;
}

/** One paid edit by the managed model gateway. */
export async function callLiteLLMImageEdit(
  credential: ManagedCredential,
  { model, imageDataUrl, prompt, params = {} }: ImageEdit,
  usage: Usage,
): Promise<EditedPicture> {
  // `managedModels` is used only if the credential has no `models`. An empty list allows every
  // model.
  const { baseUrl, apiKey, userId, managedModels, models = managedModels } = credential;
  if (models.length > 0 && !models.includes(model)) {
    throw new Error(`Model ${model} is not available for this account.`);
  }
  const form = new FormData();
  form.append('model', model);
  form.append('image', toBlob(parseDataUrl(imageDataUrl)), 'image.png');
  form.append('prompt', prompt);
  form.append('response_format', 'b64_json');
  // A blank value is left out, so the gateway sees it as not given.
  for (const [name, value] of Object.entries(params)) if (value.trim()) form.append(name, value);

  const about = { kind: 'image', model, provider: 'fal', feature: 'image-tools' } as const;
  // The model check and the parsing of the data URL come before this, so their errors are thrown
  // outside `reported`.
  return reported(about, { getCredential: () => credential }, async () => {
    const metadata = {
      feature: 'image-tools',
      provider: 'fal',
      user_id: userId,
      model_alias: model,
      usage_request_id: usage.requestId,
      reservation_id: usage.reservationId,
      surface: 'desktop',
    };
    form.append('metadata', JSON.stringify(allowlistedGatewayMetadata(metadata)));
    // Must follow the last append, because a field added later would be missing from the encoded
    // body.
    const { headers, body } = await encode(form);
    const response = await askService(baseUrl, `${baseUrl}/v1/images/edits`, {
      method: 'POST',
      headers: {
        ...headers,
        Authorization: `Bearer ${apiKey}`,
        'x-litellm-end-user-id': userId,
        'x-litellm-customer-id': userId,
        'x-litellm-spend-logs-metadata': gatewayMetadataHeader(metadata),
        'x-litellm-tags': 'app:morlavex,feature:image-tools,provider:fal',
      },
      body,
    });
    // Parsed before the status is checked, because a refusal takes its code and message from the
    // body.
    const answer = await parseJsonOrText(response);
    if (!response.ok) throw refusalOf(response.status, answer);
    const { data, id } = fieldsOf(answer);
    const imageDataUrl = await imageResponseToDataUrl(fieldsOf(listOf(data)[0]), baseUrl);
    // A data URL that can't be read is replaced by empty bytes, so it goes through the same check
    // as a picture of the wrong kind.
    if (recogniseMedia(readDataUrl(imageDataUrl) ?? Buffer.of())?.kind !== 'image') {
      throw createReveSourceError(REVE_ERROR_CODES.INVALID_OUTPUT, 'The edited image is none.');
    }
    return {
      imageDataUrl,
      operationId: typeof id === 'string' ? id : undefined,
    };
  });
}

/**
 * Without a code in the answer the general failure code is used, and without a message the status,
 * as in "HTTP 502".
 */
const refusalOf = (status: number, answer: unknown) =>
  createReveSourceError(
    responseErrorCode(answer) ?? REVE_ERROR_CODES.FAILED,
    responseErrorMessage(answer, `HTTP ${status}`),
    { statusCode: status, payload: asObject(answer) },
  );

/**
 * An inline picture wins over a URL and saves the second request.
 */
async function imageResponseToDataUrl(item: Fields, gateway: string) {
  const inline = inlineImageOf(item);
  if (inline) return inline;
  const { INVALID_OUTPUT } = REVE_ERROR_CODES;
  const url = textOf(item.url);
  if (!url) throw createReveSourceError(INVALID_OUTPUT, 'LiteLLM image edit returned no image.');
  try {
    // The `await` keeps a failed download inside this `try`, where it is turned into an error
    // about the output.
    return await readMedia(await askService(gateway, url), 'image', 'It is no image');
  } catch (error) {
    // A failure with a status is described by it, as in "Failed to download edited image (404).",
    // and one without by its message.
    const { statusCode } = fieldsOf(error);
    const reason = `Failed to download edited image (${statusCode ?? messageOf(error)}).`;
    throw createReveSourceError(INVALID_OUTPUT, reason, { statusCode, cause: error });
  }
}
