import { indexNodes } from '../model/node-index.ts';
import { getVideoSetup, swapShownInputs } from '../model/video-setup.ts';
import { canvas } from '../store.ts';

/** Puts two inputs of a node in each other's place. */
export function swapInputs(id: string, a: string, b: string) {
  const node = canvas.getNode(id);
  if (!node) return;
  const setup = getVideoSetup(node, indexNodes(canvas.getState().nodes));
  const patch = swapShownInputs(node, setup, a, b);
  if (patch) canvas.edit({ kind: 'patch', id, patch });
}
