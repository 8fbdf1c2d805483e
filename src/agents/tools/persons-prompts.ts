import type { CanvasOperation } from '../../document/transactions/transaction-schema.ts';

/**
 * Removes the new prompts for some nodes from an update. `findReason` tells why the present prompt of a
 * node has to stay, and `reasons` are those that were found.
 */
export function keepPersonsPrompts(
  operation: CanvasOperation,
  findReason: (nodeId: string) => string | undefined,
): { operation: CanvasOperation; reasons: readonly string[] } {
  if (operation.type !== 'updateNodes') return { operation, reasons: [] };
  const reasons = new Set<string>();
  const updates = operation.updates.flatMap((update) => {
    const { target, patch, resultHandling } = update;
    const isReplaced = patch.prompt !== undefined && resultHandling !== 'duplicate';
    const reason = isReplaced && target.nodeId ? findReason(target.nodeId) : undefined;
    if (!reason) return update;
    reasons.add(reason);
    const { prompt: _, ...rest } = patch;
    return Object.keys(rest).length > 0 ? { ...update, patch: rest } : [];
  });
  return { operation: { ...operation, updates }, reasons: [...reasons] };
}
