import type { Fields } from '../../../shared/fields.ts';
import type { LibraryAsset } from '../../../shared/library-documents.ts';
import { describeReference, referenceNode } from '../../document/files/reference-node.ts';
import { moveClear } from '../../document/places/free-place.ts';
import { type CanvasPoint, toCanvas } from '../../document/places/points.ts';
import { canvas } from '../../document/store.ts';
import { continueByKeysAt } from '../focus/card-focus.ts';
import { middleOfView } from '../surface/surface-element.ts';
import { revealNodes } from '../view/focus.ts';

/** The data type of a dragged reference; the data is its description as JSON. */
export const REFERENCE_TYPE = 'application/x-reference-asset';

export function dropReference(json: string, point: CanvasPoint) {
  let asset: Fields;
  try {
    asset = JSON.parse(json);
  } catch {
    return;
  }
  const node = referenceNode(asset ?? {}, point);
  if (!node) return;
  canvas.edit({ kind: 'add', nodes: [node] });
  canvas.select([node.id]);
}

/** Adds a reference from the library near the middle of the view. */
export function placeReference(asset: LibraryAsset) {
  const { nodes, viewport } = canvas.getState();
  const { x, y } = toCanvas(middleOfView(), viewport);
  const made = referenceNode(describeReference(asset), { x: x - 90, y: y - 100 } as CanvasPoint);
  if (!made) return;
  const node = moveClear(made, nodes);
  canvas.edit({ kind: 'add', nodes: [node] });
  canvas.select([node.id]);
  revealNodes([node]);
  continueByKeysAt(node.id);
}
