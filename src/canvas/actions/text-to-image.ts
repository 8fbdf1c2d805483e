/*
 * Passes the first of the given nodes to createFromText with the type Image.
 */
import type { CanvasAction } from './action.ts';
import { createFromText } from './create-from-text.ts';

export const textToImage: CanvasAction = {
  id: 'text-to-image',
  label: 'Text to Image',
  run: ({ nodeIds: [id = ''] }) => createFromText(id, 'Image'),
};
