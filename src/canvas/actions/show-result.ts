import { restoreResultSettings } from '../../document/results/image-results.ts';
import { shownResultIndex } from '../../document/results/shown-picture.ts';
import { switchImageStackIndex } from '../../document/stacks/image-stacks.ts';
import { canvas } from '../../document/store.ts';
import { announceLostInputs } from './announce-lost-inputs.ts';

/** Shows another picture of a node and restores the settings that it was made with. */
export function showResult(id: string, carouselIndex: number) {
  const node = canvas.getNode(id);
  if (!node) return;
  const settings = restoreResultSettings(node, shownResultIndex({ ...node, carouselIndex }) ?? 0);
  const mark = `result:${id}`;
  // The node shows a stack of combined images, whose connections change with the shown one.
  if (node.imageArrayConnections?.length && !node.imageVariations?.length) {
    const { nodes } = canvas.getState();
    const switched = switchImageStackIndex(nodes, id, carouselIndex, settings);
    announceLostInputs(() => canvas.edit({ kind: 'replace', nodes: switched }, mark));
  } else canvas.edit({ kind: 'patch', id, patch: { ...settings, carouselIndex } }, mark);
}
