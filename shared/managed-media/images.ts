/*
 * Orders pictures from the gateway and turns the items of its answer into data URLs. An order with
 * input pictures goes out as a multipart form to the edit route, one without them as JSON to the
 * generation route. The items come back unchanged, and each can then be read in two ways: from the
 * data it holds, or by fetching its link. Failures while an item is read are sorted by whether the
 * picture can still be had later.
 */
import { Failure } from '../failure.ts';
import { type Fields, fieldsOf, textOf } from '../fields.ts';
import type { ImageGenerationRequest } from '../generation-requests.ts';
import { MANAGED_EDIT_SIZES, type ManagedMediaModel } from '../morlavex-managed-models.ts';
import { mayResultComeLater, taskEnded } from '../services/follow-task.ts';
import { MAY_HAVE_BEEN_CHARGED, type OrderWatch } from '../services/paid-request.ts';
import { readMedia } from './answers.ts';
import { type InputMedia, toBlob } from './data-urls.ts';
import { type Gateway, submit } from './gateway.ts';
import type { ManagedMediaOptions } from './options.ts';

const NOT_FETCHED = 'Failed to download generated image.';
const NO_IMAGE = `LiteLLM image generation returned no image. ${MAY_HAVE_BEEN_CHARGED}`;

/** Orders pictures, and returns the items of the gateway's answer. */
export async function requestImages(
  gateway: Gateway,
  { gatewayId }: ManagedMediaModel,
  request: ImageGenerationRequest,
  inputs: InputMedia[],
  watch: OrderWatch,
) {
  const work =
    inputs.length > 0
      ? { path: '/v1/images/edits', body: editForm(gatewayId, request, inputs) }
      : { path: '/v1/images/generations', body: generationBody(gatewayId, request) };
  const { fields } = await submit(
    (upload) => gateway.request({ ...work, modality: 'image', model: gatewayId, upload }),
    () => 'LiteLLM image generation failed.',
    watch,
  );
  const items = Array.isArray(fields.data) ? fields.data.map(fieldsOf) : [];
  // An answer without items is a failure of its own, as the order may have been charged although
  // no picture came.
  if (items.length === 0) throw new Failure(NO_IMAGE);
  return items;
}

function generationBody(
  model: string,
  { prompt, aspectRatio, resolution }: ImageGenerationRequest,
) {
  // Only the exact word "Auto" is left out, which leaves the choice to the gateway. A lower-case
  // "auto" is sent on as an aspect ratio.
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
  { prompt, aspectRatio }: ImageGenerationRequest,
  inputs: InputMedia[],
) {
  const form = new FormData();
  form.append('model', model);
  form.append('prompt', prompt);
  // A ratio without an entry in the table sends no size at all; "16:9" becomes "1792x1024". The
  // requested resolution plays no part in an edit.
  const size = MANAGED_EDIT_SIZES[aspectRatio ?? ''];
  if (size) form.append('size', size);
  for (const [index, input] of inputs.entries()) {
    // The names count from 1 and end in .png whatever the input is; the real media type travels
    // with the blob.
    form.append('image', toBlob(input), `input-${index + 1}.png`);
  }
  return form;
}

/** The web address of a picture whose data aren't in the answer. */
export const linkOf = ({ b64_json, url }: Fields) =>
  !textOf(b64_json) && /^https?:/i.test(textOf(url)) ? textOf(url) : undefined;

/** The picture as a data URL, if its data are in the answer. */
export function inlineImageOf({ b64_json, url }: Fields) {
  // Data win over an address. Plain base64 such as "AA" becomes "data:image/png;base64,AA", a
  // complete data URL passes unchanged from either field, and a web address gives undefined.
  const image = textOf(b64_json) || textOf(url);
  if (image.startsWith('data:image/')) return image;
  return textOf(b64_json) ? `data:image/png;base64,${image}` : undefined;
}

export async function imageObjectToDataUrl(
  item: Fields,
  { fetchLink = fetch }: Pick<ManagedMediaOptions, 'fetchLink'> = {},
) {
  const inline = inlineImageOf(item);
  if (inline) return inline;
  const url = textOf(item.url);
  if (!url) throw taskEnded(NO_IMAGE);
  try {
    return await readMedia(await fetchLink(url), 'image', NOT_FETCHED);
  } catch (error) {
    // An error after which the picture may still come is passed on as it is, so that the caller
    // can try again. Any other one ends the task and keeps its cause.
    throw mayResultComeLater(error) ? error : taskEnded(NOT_FETCHED, { cause: error });
  }
}
