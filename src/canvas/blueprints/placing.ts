import { createSteps } from '../../../shared/steps.ts';
import { createAccountStore } from '../../backend/kept-for-account.ts';
import { type Blueprint, placeBlueprint } from '../../document/files/blueprints.ts';
import { placeAtPoint } from '../../document/places/place-nodes.ts';
import { type CanvasPoint, toCanvas } from '../../document/places/points.ts';
import { canvas } from '../../document/store.ts';
import { fetchBlueprintById } from '../../workflow/blueprints.ts';
import { middleOfView } from '../surface/surface-element.ts';
import { putOnCanvas } from '../view/put-on-canvas.ts';

/** The data type of a dragged blueprint; the data is its id. */
export const BLUEPRINT_TYPE = 'application/x-blueprint-id';

interface Placing {
  /** The blueprint that is being placed. */
  blueprint?: Blueprint;
  point: CanvasPoint;
}

export const useBlueprintPlacing = createAccountStore<Placing>(() => ({
  point: { x: 0, y: 0 } as CanvasPoint,
}));
const { getState, setState } = useBlueprintPlacing;

const requests = createSteps();

/** Loads a blueprint and starts placing it: its preview follows the pointer. */
export async function startPlacingBlueprint(id: string) {
  const isAwaited = requests.begin();
  const point = toCanvas(middleOfView(), canvas.getState().viewport);
  const blueprint = await fetchBlueprintById(id);
  if (isAwaited()) setState({ blueprint, point });
}

/**
 * Starts placing a blueprint that is dragged out of its panel. The panel closes meanwhile, and a removed
 * element hears nothing of the drag's end. The pointer's next movement only comes after it.
 */
export function dragBlueprint(id: string) {
  window.addEventListener('pointermove', stopPlacingBlueprint, { capture: true, once: true });
  return startPlacingBlueprint(id);
}

export const moveBlueprint = (point: CanvasPoint) => setState({ point });

export function stopPlacingBlueprint() {
  requests.begin();
  setState({ blueprint: undefined });
}

/** Places a dragged blueprint. A quick drop may come before the blueprint has loaded. */
export async function placeDraggedBlueprint(id: string, point: CanvasPoint): Promise<void> {
  if (getState().blueprint?.id !== id) {
    const { openings } = canvas.getState();
    const blueprint = await fetchBlueprintById(id);
    if (canvas.getState().openings !== openings) return;
    setState({ blueprint });
  }
  instantiateBlueprintAt(point);
}

/** Places the blueprint where its preview lies, off the cards there as far as possible. */
export function instantiateBlueprintAt(point: CanvasPoint) {
  const { blueprint } = getState();
  stopPlacingBlueprint();
  if (!blueprint) return;
  const placed = placeBlueprint(blueprint, point);
  const nodes = placeAtPoint(placed.nodes, canvas.getState().nodes, point);
  putOnCanvas({ kind: 'add', ...placed, nodes });
  return nodes[0]?.id;
}
