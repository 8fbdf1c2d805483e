/*
 * Orders a paid picture edit from the gateway and turns the answer into a data URL whose first
 * bytes are recognised as a picture. The picture arrives either inside the answer or as a link,
 * which is handed to the caller before it is downloaded. The reader of answers also works on a
 * bare link, so an interrupted edit can be finished without a second order. Download errors and
 * unusable pictures carry `taskEnded`, which tells callers whether waiting for the picture still
 * makes sense.
 */
import { messageOf } from '../../failure.ts';
import { asObject, type Fields, fieldsOf, filledTextOf, listOf, textOf } from '../../fields.ts';
import { allowlistedGatewayMetadata, gatewayMetadataHeader } from '../../gateway-metadata.ts';
import type { EditedPicture } from '../../image-tool-answers.ts';
import { RECOGNITION_BYTES, recogniseMedia } from '../../media-types.ts';
import { createReveSourceError, REVE_ERROR_CODES } from '../../reve-errors.ts';
import { hasTaskEnded, mayResultComeLater } from '../../services/follow-task.ts';
import { parseJsonOrText, responseErrorCode, responseErrorMessage } from '../../services/http.ts';
import { withoutTrailingSlashes } from '../../without-trailing-slashes.ts';
import { readMedia } from '../answers.ts';
import { parseDataUrl, toBlob } from '../data-urls.ts';
import { encode } from '../gateway.ts';
import { inlineImageOf, linkOf } from '../images.ts';
import type { ManagedMediaCredential, MediaReceiver } from '../options.ts';
import { reportGeneration } from '../reported.ts';

export interface ImageEdit {
  /** The gateway's name of the model. */
  model: string;
  imageDataUrl: string;
  prompt: string;
  params?: Record<string, string>;
}

interface Usage {
  requestId: string;
  reservationId: string;
}

export type EditReceiver = Pick<MediaReceiver, 'askGateway' | 'fetchLink'>;

interface EditWatch extends EditReceiver {
  /** Called with the picture's address when the answer holds no picture data. */
  onLink?(link: string): void;
}

const { FAILED, INVALID_OUTPUT } = REVE_ERROR_CODES;

/** Sends one paid edit to the managed model gateway and reads the edited picture. */
export async function callLiteLLMImageEdit(
  credential: ManagedMediaCredential,
  { model, imageDataUrl, prompt, params = {} }: ImageEdit,
  usage: Usage,
  { askGateway = fetch, onLink, ...receiver }: EditWatch = {},
): Promise<EditedPicture> {
  const { apiKey, userId = '' } = credential;
  const form = new FormData();
  form.append('model', model);
  // A value that isn't a data URL throws here, before anything is sent. The blob keeps the media
  // type of the data URL, whatever the file name says.
  form.append('image', toBlob(parseDataUrl(imageDataUrl)), 'image.png');
  form.append('prompt', prompt);
  form.append('response_format', 'b64_json');
  // Blank parameters are left out, so the gateway gets no empty fields; the others are sent
  // untrimmed.
  for (const [name, value] of Object.entries(params)) if (value.trim()) form.append(name, value);

  const about = { kind: 'image', model, provider: 'fal', feature: 'image-tools' } as const;
  return reportGeneration(about, { getCredential: () => credential }, async () => {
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
    // The form must be complete by now, since it becomes bytes here. Its headers belong to these
    // bytes: they name the boundary between the parts.
    const { headers, body } = await encode(form);
    const baseUrl = withoutTrailingSlashes(credential.baseUrl);
    const response = await askGateway(`${baseUrl}/v1/images/edits`, {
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
    // The body is read before the status is checked, because a refusal takes its code and message
    // from it.
    const answer = await parseJsonOrText(response);
    if (!response.ok) throw refusalOf(response.status, answer);
    const { data, id } = fieldsOf(answer);
    const item = fieldsOf(listOf(data)[0]);
    const link = linkOf(item);
    // This must come before the download: if that fails, the caller can fetch the paid picture
    // from the link later.
    if (link) onLink?.(link);
    return {
      imageDataUrl: await imageResponseToDataUrl(item, receiver),
      operationId: filledTextOf(id),
    };
  });
}

const refusalOf = (status: number, answer: unknown) =>
  createReveSourceError(
    responseErrorCode(answer) ?? FAILED,
    responseErrorMessage(answer, `HTTP ${status}`),
    { statusCode: status, payload: asObject(answer) },
  );

/** Reads the picture of an answer. Its error has `taskEnded` set when trying again can't help. */
export async function imageResponseToDataUrl(item: Fields, receiver: EditReceiver) {
  const imageDataUrl = inlineImageOf(item) ?? (await fetchEdited(textOf(item.url), receiver));
  if (isPicture(imageDataUrl)) return imageDataUrl;
  throw createReveSourceError(INVALID_OUTPUT, 'The edited image is none.', { taskEnded: true });
}

async function fetchEdited(url: string, { fetchLink = fetch }: EditReceiver) {
  if (!url) {
    const reason = 'LiteLLM image edit returned no image.';
    throw createReveSourceError(INVALID_OUTPUT, reason, { taskEnded: true });
  }
  try {
    // The `await` keeps a failed download inside this `try`; a bare `return` of the promise would
    // let its error pass unwrapped.
    return await readMedia(await fetchLink(url), 'image', 'It is no image');
  } catch (cause) {
    const { statusCode } = fieldsOf(cause);
    // A refusal with status 404 gives "(404)", while a broken connection has no status and shows
    // its message instead.
    const reason = `Failed to download edited image (${statusCode ?? messageOf(cause)}).`;
    const taskEnded = hasTaskEnded(cause) || !mayResultComeLater(cause);
    throw createReveSourceError(INVALID_OUTPUT, reason, { statusCode, taskEnded, cause });
  }
}

/** Checks the bytes, since the media type in a data URL may be wrong. */
function isPicture(dataUrl: string) {
  try {
    // Decodes only the start of what may be a large picture. Four base64 characters hold three
    // bytes, so a limit of 16 would give 64 characters and 48 bytes, more than enough, and the cut
    // never splits a group of four.
    const start = atob(parseDataUrl(dataUrl).base64.slice(0, 4 * RECOGNITION_BYTES));
    const bytes = Uint8Array.from(start, (letter) => letter.charCodeAt(0));
    return recogniseMedia(bytes)?.kind === 'image';
  } catch {
    // A malformed data URL or invalid base64 counts as no picture, so the caller throws its own
    // error with `taskEnded`.
    return false;
  }
}
