import { canvas } from '../../document/store.ts';
import type { CanvasAction } from './action.ts';

export const writeContent: CanvasAction = {
  id: 'write-content',
  label: 'Write your own content',
  run({ nodeIds }) {
    // The field takes the cursor when its node is the selected one.
    canvas.select(nodeIds);
    canvas.edit(
      nodeIds.map((id) => ({ kind: 'patch', id, patch: { textMode: 'editing' } }) as const),
    );
  },
};
