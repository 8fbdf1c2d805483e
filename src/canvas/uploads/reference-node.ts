import type { Fields } from '../../../shared/fields.ts';
import type { LibraryAsset } from '../../../shared/library-documents.ts';
import { describeReference, referenceNode } from '../../document/files/reference-node.ts';
import { placeAtPoint } from '../../document/places/place-nodes.ts';
import type { CanvasPoint } from '../../document/places/points.ts';
import { canvas } from '../../document/store.ts';
import { continueByKeysAt } from '../focus/card-focus.ts';
import { inFreeSight, putOnCanvas } from '../view/put-on-canvas.ts';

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
  if (node)
    putOnCanvas({ kind: 'add', nodes: placeAtPoint([node], canvas.getState().nodes, point) });
}

/** Adds a reference from the library in free room that is in sight. */
export function placeReference(asset: LibraryAsset) {
  const node = referenceNode(describeReference(asset), { x: 0, y: 0 });
  if (!node) return;
  putOnCanvas({ kind: 'add', nodes: inFreeSight([node]) });
  continueByKeysAt(node.id);
}
