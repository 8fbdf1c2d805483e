import { swapIds } from '../model/connected-inputs.ts';
import { canvas } from '../store.ts';

/** Puts two inputs of a node in each other's place. */
export function swapInputs(id: string, a: string, b: string) {
  const parentIds = swapIds(canvas.getNode(id)?.parentIds ?? [], a, b);
  if (parentIds) canvas.edit({ kind: 'patch', id, patch: { parentIds } });
}
