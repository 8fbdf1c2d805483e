import { takeUpSettings } from '../../document/results/image-results.ts';
import { shownResultIndex } from '../../document/results/shown-picture.ts';
import { switchImageStackIndex } from '../../document/stacks/image-stacks.ts';
import { canvas } from '../../document/store.ts';
import { tellLostInputs } from './tell-lost-inputs.ts';

/** Shows another picture of a node, and takes up the settings that it was made with. */
export function showResult(id: string, carouselIndex: number) {
  const node = canvas.getNode(id);
  if (!node) return;
  const settings = takeUpSettings(node, shownResultIndex({ ...node, carouselIndex }) ?? 0);
  const mark = `result:${id}`;
  // While several are being made, it is those that one looks through.
  if (node.imageArrayConnections?.length && !node.imageVariations?.length) {
    const { nodes } = canvas.getState();
    const switched = switchImageStackIndex(nodes, id, carouselIndex, settings);
    tellLostInputs(() => canvas.edit({ kind: 'replace', nodes: switched }, mark));
  } else canvas.edit({ kind: 'patch', id, patch: { ...settings, carouselIndex } }, mark);
}
