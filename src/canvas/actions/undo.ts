import { isNodeAtWork } from '../../../shared/workflow-node.ts';
import { canvas } from '../store.ts';
import type { CanvasAction } from './action.ts';

const canTravel = (direction: 'past' | 'future') => {
  const { history, nodes } = canvas.getState();
  return history[direction].length > 0 && !nodes.some(isNodeAtWork);
};

export const undo: CanvasAction = {
  id: 'undo',
  label: 'Undo',
  shortcuts: ['Mod+Z'],
  isAvailable: () => canTravel('past'),
  run: () => void canvas.undo(),
};

export const redo: CanvasAction = {
  id: 'redo',
  label: 'Redo',
  shortcuts: ['Mod+Shift+Z', 'Ctrl+Y'],
  isAvailable: () => canTravel('future'),
  run: () => void canvas.redo(),
};
