/*
 * Orders pictures from Runware. The request is checked against the model table and the catalog,
 * turned into a task, sent through orderFromRunware, and the answer is read by the same function
 * that later reads status answers. The task id is derived from the job id, so a repeated order
 * carries the same id and Runware can recognise it.
 */
import { hash, randomUUID } from 'node:crypto';
import { Failure } from '../../../shared/failure.ts';
import { lookUp, lowerCaseOf } from '../../../shared/fields.ts';
import { findImageModel } from '../../../shared/providers.ts';
import { resolveProviderAspectRatio } from '../providers/aspect-ratio.ts';
import type { ImageAdapterRequest, Order } from '../providers/provider-adapter.ts';
import { RUNWARE_IMAGE_MODELS } from './image-models.ts';
import { orderFromRunware } from './order.ts';
import { sizeFor } from './sizes.ts';
import { taskRecordFromPayload } from './tasks.ts';

export const isRunwareImageModel = (modelId: string) =>
  lookUp(RUNWARE_IMAGE_MODELS, lowerCaseOf(modelId)) !== undefined;

/** The number of pictures that Runware returns for an order. */
export const countRunwareImages = (variations = 1) =>
  [2, 4].includes(variations) ? variations : 1;

export async function generateRunwareImage(request: Order<ImageAdapterRequest>) {
  const { apiKey, variations, jobId, onStatus, cancelSignal } = request;
  // With asynchronous delivery the first answer may hold no picture yet. The record is then
  // pending, and the pictures are fetched later by the task id.
  const task = {
    taskType: 'imageInference',
    taskUUID: stableTaskUUID(jobId),
    ...(await toImageTask(request)),
    deliveryMethod: 'async',
    outputType: 'URL',
    outputFormat: 'PNG',
    includeCost: true,
  };
  const label = 'Runware image generation';
  const answer = await orderFromRunware(task, { apiKey, label, onStatus, cancelSignal });
  const taskId = task.taskUUID;
  // Must agree with numberResults in the task. If more were expected than ordered, the record
  // would stay pending while it waits for pictures that never come.
  const expectedResults = countRunwareImages(variations);
  return { taskId, ...taskRecordFromPayload(answer, { taskId, type: 'image', expectedResults }) };
}

async function toImageTask(request: Order<ImageAdapterRequest>) {
  const { modelId, prompt = '', imageBase64Array = [], variations } = request;
  const id = lowerCaseOf(modelId);
  const entry = lookUp(RUNWARE_IMAGE_MODELS, id);
  if (!entry) throw new Failure(`Unsupported Runware image model: ${modelId}`);
  const { model, sizes, renderingSpeed, listedAs = id, aspectRatio = '1:1' } = entry;
  // A model without a catalog entry accepts no input images, and its quality and aspect ratio
  // choices are ignored.
  const { maxInputImages = 0, qualities = [], aspectRatios = [] } = findImageModel(listedAs) ?? {};
  const images = imageBase64Array.filter(Boolean);
  if (images.length > 0 && maxInputImages === 0) {
    throw new Failure(`${id} supports text-to-image only and cannot use image inputs.`);
  }
  // "Auto" is no ratio: sizeFor would calculate NaN for width and height from it.
  const shapes = aspectRatios.filter((one) => one !== 'Auto');
  const wanted = await resolveProviderAspectRatio({
    aspectRatio: request.aspectRatio,
    imageInputs: images,
    supportedRatios: shapes,
    fallback: aspectRatio,
  });
  // An unknown resolution falls back to the first one of the model instead of failing.
  const known = lookUp(sizes, lowerCaseOf(request.resolution)) ?? Object.values(sizes)[0]!;
  // A quality that the catalog doesn't list is dropped silently.
  const quality = qualities.find((one) => one === lowerCaseOf(request.imageQuality));
  const settings = { ...(quality && { quality }), ...(renderingSpeed && { renderingSpeed }) };
  // Images beyond the model's limit are left out without an error.
  const referenceImages = images.slice(0, maxInputImages);
  return {
    model,
    positivePrompt: prompt,
    ...sizeFor(known, shapes.includes(wanted) ? wanted : aspectRatio),
    numberResults: countRunwareImages(variations),
    ...(Object.keys(settings).length > 0 && { settings }),
    ...(referenceImages.length > 0 && { inputs: { referenceImages } }),
  };
}

/** A task id made from the order's id, so that Runware never runs the same order twice. */
export function stableTaskUUID(orderId?: string) {
  // Without an order id nothing links two attempts, so each gets a new id.
  if (!orderId) return randomUUID();
  const digest = hash('sha256', orderId);
  // A UUID's variant digit must be 8, 9, a or b, so the hash digit is reduced to one of them: "e"
  // is 14, 14 % 4 is 2, which gives "a". The version digit is likewise replaced by 5 below.
  const variant = '89ab'[Number.parseInt(digest[16]!, 16) % 4];
  return [
    digest.slice(0, 8),
    digest.slice(8, 12),
    `5${digest.slice(13, 16)}`,
    `${variant}${digest.slice(17, 20)}`,
    digest.slice(20, 32),
  ].join('-');
}
