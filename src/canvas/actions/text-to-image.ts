import type { CanvasAction } from './action.ts';
import { growFromText } from './grow-from-text.ts';

export const textToImage: CanvasAction = {
  id: 'text-to-image',
  label: 'Text to Image',
  run: ({ nodeIds: [id = ''] }) => growFromText(id, 'Image'),
};
