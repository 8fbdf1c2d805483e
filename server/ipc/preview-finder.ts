/*
 * Resolves a picture's path in the library and returns its preview in the requested width, the
 * source if there is no preview, or an empty answer.
 */
import {
  getCanvasImagePreview,
  resolveCanvasImagePreviewSource,
} from '../services/canvas-image-preview.ts';
import type { MessageServices } from './process-services.ts';

export const createPreviewFinder =
  (libraryDir: string): MessageServices['findPreview'] =>
  async ({ path, width }) => {
    const sourcePath = await resolveCanvasImagePreviewSource(libraryDir, path);
    if (!sourcePath) return {};
    return { path: (await getCanvasImagePreview({ libraryDir, sourcePath, width })) ?? sourcePath };
  };
