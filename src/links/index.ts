import { followLinkImports } from './import-link.ts';
import { loadLinkPreviews } from './previews.ts';

export { applyPastedLink, handleLinkCancel, handleLinkGenerate } from './import-link.ts';
export { buildLinkUrlPatch, createNodeForText, linkOf } from './link-node.ts';
export { askForPreview } from './previews.ts';

/**
 * Loads previews and follows downloads while the canvas is shown. Returns the function that stops it.
 */
export function watchLinks() {
  const stops = [loadLinkPreviews(), followLinkImports()];
  return () => {
    for (const stop of stops) stop();
  };
}
