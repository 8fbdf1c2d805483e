/*
 * Asks the gateway for pictures and turns the items of its answer into data URLs. Without input
 * media the request is a JSON generation body, with them a multipart edit form, and both go
 * through the paid submit. The items are returned as they came, so that linksOf can collect the
 * addresses still to be fetched and imageObjectToDataUrl can resolve one item at a time.
 */
import { Failure } from '../../../shared/failure.ts';
import { type Fields, fieldsOf } from '../../../shared/fields.ts';
import type { ManagedMediaModel } from '../../../shared/morlavex-managed-models.ts';
import { readMedia, textOf } from './answers.ts';
import { type InputMedia, toBlob } from './data-urls.ts';
import { type Gateway, submit } from './gateway.ts';
import { taskEnded } from './polling.ts';
import type { ManagedMediaRequest } from './request.ts';

const NO_IMAGE = 'LiteLLM image generation returned no image.';

/**
 * An edit names its shape in pixels, while a generation passes the ratio on as it is. A ratio that
 * is not listed, such as 'Auto', gives no size at all.
 */
const EDIT_SIZES: Record<string, string> = {
  '1:1': '1024x1024',
  '16:9': '1792x1024',
  '9:16': '1024x1792',
  '4:3': '1280x896',
  '3:4': '896x1280',
};

/** The items of the gateway's answer to one request. */
export async function requestImages(
  gateway: Gateway,
  { gatewayId }: ManagedMediaModel,
  request: ManagedMediaRequest,
  inputs: InputMedia[],
) {
  const work =
    inputs.length > 0
      ? { path: '/v1/images/edits', body: editForm(gatewayId, request, inputs) }
      : { path: '/v1/images/generations', body: generationBody(gatewayId, request) };
  const { fields } = await submit(
    () => gateway.request({ ...work, modality: 'image', model: gatewayId }),
    () => 'LiteLLM image generation failed.',
  );
  const items = Array.isArray(fields.data) ? fields.data.map(fieldsOf) : [];
  // A successful answer without items still counts as a failure, so callers get at least one item.
  if (items.length === 0) throw new Failure(NO_IMAGE);
  return items;
}

export function generationBody(
  model: string,
  { prompt, aspectRatio, resolution }: ManagedMediaRequest,
) {
  return {
    model,
    prompt,
    n: 1,
    ...(aspectRatio && aspectRatio !== 'Auto' && { aspect_ratio: aspectRatio }),
    ...(resolution && resolution !== 'Auto' && { image_size: resolution }),
  };
}

function editForm(
  model: string,
  { prompt, aspectRatio }: ManagedMediaRequest,
  inputs: InputMedia[],
) {
  const form = new FormData();
  form.append('model', model);
  form.append('prompt', prompt);
  const size = EDIT_SIZES[aspectRatio];
  if (size) form.append('size', size);
  // Appending under the same key adds a part instead of replacing one, so every input is sent, in
  // its order.
  for (const [index, input] of inputs.entries()) {
    form.append('image', toBlob(input), `input-${index + 1}.png`);
  }
  return form;
}

/** The addresses of the pictures that did not come with the answer. */
export const linksOf = (items: Fields[]) =>
  items.map(({ b64_json, url }) => (textOf(b64_json) ? '' : textOf(url))).filter(isLink);

const isLink = (url: string) => /^https?:/i.test(url);

/**
 * Base64 wins over an address, and bare base64 is labelled as PNG. An item with neither throws a
 * failure marked as ended, which insist in polling.ts does not ask about again.
 */
export async function imageObjectToDataUrl(item: Fields) {
  const base64 = textOf(item.b64_json);
  if (base64) return base64.startsWith('data:image/') ? base64 : `data:image/png;base64,${base64}`;
  const url = textOf(item.url);
  if (!url) throw taskEnded(NO_IMAGE);
  if (url.startsWith('data:image/')) return url;
  return readMedia(await fetch(url), 'image', 'Failed to download generated image.');
}
