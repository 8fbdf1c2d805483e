import { report } from '../../analytics/report.ts';
import { awaitPrompt } from '../../canvas/controls/prompt-cursor.ts';
import { toCanvas } from '../../canvas/model/points.ts';
import { canvas } from '../../canvas/store.ts';
import { surfaceSize } from '../../canvas/surface/surface-element.ts';
import { revealNodes } from '../../canvas/view/focus.ts';
import type { NodeLibraryEntry } from './entries.ts';
import { instantiateNodeLibraryRecipe } from './recipe-nodes.ts';

/** Puts the recipe in the middle of the view, where it can be worked on at once. */
export function placeRecipe(entry: NodeLibraryEntry) {
  const { width, height } = surfaceSize();
  const centre = toCanvas({ x: width / 2, y: height / 2 }, canvas.getState().viewport);
  const nodes = instantiateNodeLibraryRecipe(entry, centre);
  canvas.edit({ kind: 'add', nodes });
  canvas.select(nodes.map(({ id }) => id));
  if (nodes[0] && nodes.length === 1) awaitPrompt(nodes[0].id);
  revealNodes(nodes);
  for (const { type } of nodes) {
    report((analytics) => analytics.trackNodeCreated({ node_type: type }, { surface: 'desktop' }));
  }
}
