import { canvas } from '../store.ts';
import type { CanvasAction } from './action.ts';

export const writeContent: CanvasAction = {
  id: 'write-content',
  label: 'Write your own content',
  run({ nodeIds }) {
    canvas.edit(
      nodeIds.map((id) => ({ kind: 'patch', id, patch: { textMode: 'editing' } }) as const),
    );
  },
};
