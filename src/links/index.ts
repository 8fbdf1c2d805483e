import { followLinkImports } from './import-link.ts';
import { loadLinkPreviews } from './previews.ts';

export { applyPastedLink, handleLinkCancel, handleLinkGenerate } from './import-link.ts';
export { buildLinkUrlPatch, createNodeForText, linkOf } from './link-node.ts';

/** Previews and downloads of the links on the canvas, while that is on the screen. */
export function watchLinks() {
  const stops = [loadLinkPreviews(), followLinkImports()];
  return () => {
    for (const stop of stops) stop();
  };
}
