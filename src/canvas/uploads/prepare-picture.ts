import {
  appendCanvasImagePreview,
  chooseCanvasImagePreviewWidth,
} from '../../../shared/canvas-image-preview.ts';
import { pause } from '../../../shared/pause.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { resolveMediaUrl } from '../../backend/media-url.ts';
import { getNodeHeight, getNodeWidth } from '../../document/places/node-size.ts';
import { canvas } from '../../document/store.ts';
import { keepPicture } from './recent-pictures.ts';

/** A card appears after this time even without its picture. */
const PATIENCE_MS = 10_000;

/**
 * Loads a new picture as its card will show it, so that the card isn't empty at first: of a large file, the
 * library needs a while to make a preview.
 */
export async function preparePicture(address: string, card: WorkflowNode, selected = false) {
  const width = chooseCanvasImagePreviewWidth({
    cssWidth: getNodeWidth(card),
    cssHeight: getNodeHeight(card),
    zoom: canvas.getState().viewport.zoom,
    devicePixelRatio: window.devicePixelRatio,
    selected,
  });
  const url = appendCanvasImagePreview(resolveMediaUrl(address), width);
  const image = new Image();
  image.src = url;
  const keep = () => keepPicture(url);
  await Promise.race([image.decode().then(keep, () => {}), pause(PATIENCE_MS)]);
}
