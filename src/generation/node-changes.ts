import type { NodePatch } from '../../shared/workflow-node.ts';
import type { Canvas } from '../canvas/store.ts';

export type ChangeNode = (id: string, patch: NodePatch) => void;

/** The one way in which a generation changes its node. */
export const createNodeChanges =
  (canvas: Canvas): ChangeNode =>
  (id, patch) => {
    const isSettled = patch.status && patch.status !== 'loading' && patch.status !== 'queued';
    const settled = isSettled && { generationSettledAt: Date.now() };
    canvas.amend({ kind: 'patch', id, patch: { ...patch, ...settled } });
  };
