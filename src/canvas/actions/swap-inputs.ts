import { getVideoSetup, swapShownInputs } from '../../document/inputs/video-setup.ts';
import { canvas } from '../../document/store.ts';

/** Exchanges the places of two inputs of a node. */
export function swapInputs(id: string, a: string, b: string) {
  const node = canvas.getNode(id);
  if (!node) return;
  const setup = getVideoSetup(node, canvas.getNodeIndex());
  const patch = swapShownInputs(node, setup, a, b);
  if (patch) canvas.edit({ kind: 'patch', id, patch });
}
