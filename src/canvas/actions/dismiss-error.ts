import { canvas } from '../store.ts';

/** Puts a failure away: the node is as it was before it was asked to generate. */
export function dismissError(id: string) {
  const node = canvas.getNode(id);
  if (!node) return;
  const status = node.status === 'error' ? (node.resultUrl ? 'success' : 'idle') : node.status;
  const patch = { status, errorMessage: undefined, generationErrorDetails: undefined };
  canvas.edit({ kind: 'patch', id, patch });
}
