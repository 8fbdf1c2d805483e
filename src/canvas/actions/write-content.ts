import { canvas } from '../../document/store.ts';
import type { CanvasAction } from './action.ts';

export const writeContent: CanvasAction = {
  id: 'write-content',
  label: 'Write your own content',
  run({ nodeIds }) {
    // A text's field takes the focus when its node becomes the selected one.
    canvas.select(nodeIds);
    canvas.edit(
      nodeIds.map((id) => ({ kind: 'patch', id, patch: { textMode: 'editing' } }) as const),
    );
  },
};
