import type { CanvasOperation } from '../../document/transactions/transaction-schema.ts';

/**
 * Removes the new prompt for a node from an update, because the person is typing in that node.
 * `isSpared` tells whether there was one.
 */
export function keepTypedPrompt(operation: CanvasOperation, nodeId: string | undefined) {
  if (operation.type !== 'updateNodes' || !nodeId) return { operation, isSpared: false };
  const isMeant = ({ target, patch, resultHandling }: (typeof operation.updates)[number]) =>
    target.nodeId === nodeId && patch.prompt !== undefined && resultHandling !== 'duplicate';
  const updates = operation.updates.flatMap((update) => {
    if (!isMeant(update)) return update;
    const { prompt: _, ...patch } = update.patch;
    return Object.keys(patch).length > 0 ? { ...update, patch } : [];
  });
  return { operation: { ...operation, updates }, isSpared: operation.updates.some(isMeant) };
}
