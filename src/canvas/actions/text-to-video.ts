/*
 * Passes the first given node to createFromText for a Video, whose callback returns the id as
 * linkedVideoNodeId.
 */
import type { CanvasAction } from './action.ts';
import { createFromText } from './create-from-text.ts';

export const textToVideo: CanvasAction = {
  id: 'text-to-video',
  label: 'Text to Video',
  run: ({ nodeIds: [id = ''] }) =>
    createFromText(id, 'Video', (linkedVideoNodeId) => ({ linkedVideoNodeId })),
};
