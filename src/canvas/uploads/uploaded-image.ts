/*
 * Makes finished image nodes for pictures that were uploaded. A data URL is saved first, and the
 * address that comes back takes the same way as a picture already in the library. Both functions
 * return the node without adding it to the canvas, which is left to the caller.
 */
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { saveMedia } from '../../backend/media.ts';
import { measurePicture } from '../../generation/measure-results.ts';
import { nearestAspectLabel } from '../model/aspect-ratio.ts';
import type { CanvasPoint } from '../model/points.ts';

interface UploadedImage extends CanvasPoint {
  prompt: string;
}

/** A finished node for a picture of the library that nobody generated. */
export async function createUploadedImageNode({
  resultUrl,
  prompt,
  x,
  y,
}: UploadedImage & { resultUrl: string }): Promise<WorkflowNode> {
  // Measured before the node is built, so the node has its true shape from the start.
  const resultAspectRatio = await measurePicture(resultUrl);
  return {
    id: crypto.randomUUID(),
    type: 'Image',
    x,
    y,
    prompt,
    status: 'success',
    model: 'Upload',
    resultUrl,
    resultAspectRatio,
    aspectRatio: nearestAspectLabel(resultAspectRatio),
    resolution: 'Auto',
    isUploadedAsset: true,
    parentIds: [],
  };
}

export async function saveImageDataUrlAsNode({
  dataUrl,
  ...place
}: UploadedImage & { dataUrl: string }) {
  // The prompt is stored with the picture and also goes into the node.
  const { url } = await saveMedia({ type: 'images', data: dataUrl, prompt: place.prompt });
  return createUploadedImageNode({ ...place, resultUrl: url });
}
