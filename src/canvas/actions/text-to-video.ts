import type { CanvasAction } from './action.ts';
import { growFromText } from './grow-from-text.ts';

export const textToVideo: CanvasAction = {
  id: 'text-to-video',
  label: 'Text to Video',
  run: ({ nodeIds: [id = ''] }) =>
    growFromText(id, 'Video', (linkedVideoNodeId) => ({ linkedVideoNodeId })),
};
