/*
 * Draws pictures and clips into a library folder and registers them, so that the panels have
 * something to show. Each size gives one picture and one clip, which are saved to the history; the
 * list of assets comes last and points at a picture from that loop.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { saveAssetHistoryFromFile } from '../../server/services/library/asset-history-store.ts';
import { mediaFoldersOf } from '../../server/services/library/library-dir.ts';
import { ASSET_CATEGORIES } from '../../shared/asset-categories.ts';
import type { NodePatch, WorkflowNode } from '../../shared/workflow-node.ts';
import { drawClips } from '../fixtures/draw-clips.ts';
import { drawPictures } from '../fixtures/draw-pictures.ts';
import { clipPath, picturePath } from '../fixtures/pictures.ts';

const SIZES = [
  [1536, 1024],
  [768, 1024],
  [1024, 1024],
] as const;

/** Puts pictures and clips of several shapes into the history, and one of each kind among the assets. */
export async function fillPanels(libraryDir: string) {
  // Both drawers get the same node, of which only `resultUrl` is filled; hence the cast.
  const draw = async (fields: NodePatch) => {
    await drawPictures(libraryDir, [fields as WorkflowNode]);
    await drawClips(libraryDir, [fields as WorkflowNode]);
    return fields.resultUrl as string;
  };
  for (const [width, height] of SIZES) {
    const name = `Lake ${width} × ${height}`;
    const picture = await draw({ resultUrl: picturePath('panel', width, height) });
    const clip = await draw({ resultUrl: clipPath('panel', width, height) });
    for (const [type, mimeType, url] of [
      ['images', 'image/png', picture],
      ['videos', 'video/mp4', clip],
    ] as const) {
      // A url such as `/library/a/b.png` becomes `a/b.png` inside `libraryDir`.
      const filePath = join(libraryDir, url.replace('/library/', ''));
      const folders = mediaFoldersOf(libraryDir);
      await saveAssetHistoryFromFile({ ...folders, type, mimeType, prompt: name, filePath });
    }
  }
  // The same arguments as for the last entry of `SIZES`, so all assets share that picture and
  // nothing more is drawn. Without that size, this function would no longer draw it.
  const url = picturePath('panel', 1024, 1024);
  const assets = ASSET_CATEGORIES.map((category) => ({
    id: category,
    name: category,
    category,
    url,
  }));
  // Replaces the whole list, and throws if the `assets` folder doesn't exist yet.
  writeFileSync(join(libraryDir, 'assets/assets.json'), JSON.stringify(assets));
}
