/*
 * Orders pictures from the OpenAI image API and returns their decoded bytes. The input pictures
 * decide the route: without any, the fields travel as JSON to the generations endpoint; with some,
 * the same fields and the pictures travel as a form to the edits endpoint. Both go through submit,
 * which makes the call a paid request and turns refusals into failures. The undici import here is
 * for types only, and toForm loads the module when a form is needed.
 */
import type { FormData } from 'undici';
import { Failure } from '../../../shared/failure.ts';
import { fieldsOf, listOf, lookUp, textOf } from '../../../shared/fields.ts';
import { retryAfterOf } from '../../../shared/services/http.ts';
import { openAiSizeOf } from '../../../shared/services/openai-sizes.ts';
import {
  type OrderWatch,
  paidRequest,
  requireOrdered,
} from '../../../shared/services/paid-request.ts';
import { networkRefusal } from '../../../shared/services/refusals.ts';
import { withoutTrailingSlashes } from '../../../shared/without-trailing-slashes.ts';
import { sendToService } from '../providers/ask-service.ts';
import type { ImageAdapterRequest, Order } from '../providers/provider-adapter.ts';

/**
 * The path must begin with a slash, since those at the end of the base are removed. An empty
 * variable counts as unset.
 */
export const openaiAddress = (path: string) =>
  withoutTrailingSlashes(process.env.MORLAVEX_OPENAI_API_URL || 'https://api.openai.com/v1') + path;

/**
 * A resolution that is not listed here sends no quality, which leaves the choice to the API.
 */
const QUALITIES: Record<string, string> = { '1K': 'low', '2K': 'medium', '4K': 'high' };

/** The size in pixels; undefined to let the model choose. */
function sizeFor(modelId: string, aspectRatio = '') {
  const ratio = aspectRatio.trim();
  // A size in pixels passes through in lower case, so "1536X1024" becomes "1536x1024"; a ratio
  // such as "16:9" is looked up for the model.
  if (/^\d+x\d+$/i.test(ratio)) return ratio.toLowerCase();
  return openAiSizeOf(modelId, ratio);
}

/** Generates pictures. Returns a single one if one was requested, or else a list. */
export async function generateOpenAIImage({
  prompt = '',
  imageBase64Array = [],
  aspectRatio,
  resolution = '',
  variations = 1,
  modelId = 'gpt-image-2',
  apiKey,
  transparentBackground = false,
  ...watch
}: Order<ImageAdapterRequest>): Promise<Buffer | Buffer[]> {
  // Only 2 and 4 are passed on; a request for 3 orders one picture.
  const count = [2, 4].includes(variations) ? variations : 1;
  const quality = lookUp(QUALITIES, resolution);
  const size = sizeFor(modelId, aspectRatio);
  const fields = {
    model: modelId,
    prompt,
    n: count,
    ...(quality && { quality }),
    ...(size && { size }),
    ...(transparentBackground && { background: 'transparent', output_format: 'png' }),
  };
  const isEdit = imageBase64Array.length > 0;
  const answer = isEdit
    ? await submit('/images/edits', apiKey, await toForm(fields, imageBase64Array), watch)
    : await submit('/images/generations', apiKey, JSON.stringify(fields), watch);

  const encoded = listOf(fieldsOf(answer).data).map((item) => textOf(fieldsOf(item).b64_json));
  // Entries without data are dropped before the first is checked, so one empty entry does not fail
  // an order that also brought usable pictures. A list may then be shorter than the count.
  const images = encoded.filter(Boolean).map((data) => Buffer.from(data, 'base64'));
  const missing = `No image data returned from OpenAI ${isEdit ? 'edits' : 'generations'} API.`;
  const first = requireOrdered(images[0], missing);
  return count === 1 ? first : images;
}

async function toForm(fields: Record<string, string | number>, images: string[]) {
  const { FormData } = await import('undici');
  const form = new FormData();
  for (const [name, value] of Object.entries(fields)) form.append(name, String(value));
  for (const [index, image] of images.entries()) {
    const type = /^data:(image\/[^;,]+)/.exec(image)?.[1] ?? 'image/png';
    // Without a comma indexOf gives -1, the slice starts at 0 and the whole text is decoded, so
    // bare base64 works as well as a data URL.
    const bytes = Buffer.from(image.slice(image.indexOf(',') + 1), 'base64');
    // Several pictures need the array form of the field name; a single one uses the plain name.
    const field = images.length > 1 ? 'image[]' : 'image';
    form.append(field, new Blob([bytes], { type }), `input_${index}.png`);
  }
  return form;
}

/**
 * The content type is set for JSON alone. A form needs a boundary in that header, which is known
 * only when the form is encoded.
 */
const submit = (path: string, apiKey: string, body: FormData | string, watch: OrderWatch) =>
  paidRequest(
    'OpenAI',
    async (upload) => {
      const response = await sendToService(openaiAddress(path), {
        upload,
        method: 'POST',
        headers: {
          Authorization: `Bearer ${apiKey}`,
          ...(typeof body === 'string' && { 'Content-Type': 'application/json' }),
        },
        body,
      });
      const { ok, status: statusCode } = response;
      if (ok) return response.json();
      // An error body that is not JSON becomes undefined, and the failure then falls back to the
      // HTTP status for its message.
      const providerError = (await response.json().catch(() => undefined)) as Refusal | undefined;
      const refusal = networkRefusal(statusCode, providerError);
      if (refusal) throw refusal;
      const { message, code } = providerError?.error ?? {};
      throw new Failure(message || `OpenAI refused the request: HTTP ${statusCode}`, {
        statusCode,
        code: code ?? undefined,
        providerError,
        retryAfterMs: retryAfterOf(response),
      });
    },
    watch,
  );

interface Refusal {
  error?: { message?: string; code?: string | null };
}
