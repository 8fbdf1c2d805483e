/*
 * Ties the clipboard actions to their handlers: copying takes the nodes of the context, while
 * pasting ignores the context and doesn't wait for its handler.
 */
import { copyNodes } from '../clipboard/copy.ts';
import { handleCanvasPaste } from '../clipboard/paste.ts';
import type { CanvasAction } from './action.ts';

export const copy: CanvasAction = {
  id: 'copy',
  label: 'Copy',
  shortcuts: ['Mod+C'],
  isSystemShortcut: true,
  run: ({ nodeIds }) => copyNodes(nodeIds),
};

export const paste: CanvasAction = {
  id: 'paste',
  label: 'Paste',
  shortcuts: ['Mod+V'],
  isSystemShortcut: true,
  run: () => void handleCanvasPaste(),
};
