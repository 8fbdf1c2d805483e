import { getVideoSetup, swapShownInputs } from '../../document/inputs/video-setup.ts';
import { indexNodes } from '../../document/node-index.ts';
import { canvas } from '../../document/store.ts';

/** Puts two inputs of a node in each other's place. */
export function swapInputs(id: string, a: string, b: string) {
  const node = canvas.getNode(id);
  if (!node) return;
  const setup = getVideoSetup(node, indexNodes(canvas.getState().nodes));
  const patch = swapShownInputs(node, setup, a, b);
  if (patch) canvas.edit({ kind: 'patch', id, patch });
}
