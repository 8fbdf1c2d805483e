import type { CanvasOperation } from '../../document/transactions/transaction-schema.ts';

/**
 * Removes the new prompts for some nodes from an update. `findReason` tells why the present prompt of a
 * node has to stay, and `left` are the nodes that keep theirs, with the reasons.
 */
export function keepPersonsPrompts(
  operation: CanvasOperation,
  findReason: (nodeId: string) => string | undefined,
): { operation: CanvasOperation; left: ReadonlyMap<string, string> } {
  const left = new Map<string, string>();
  if (operation.type !== 'updateNodes') return { operation, left };
  const updates = operation.updates.flatMap((update) => {
    const { target, patch, resultHandling } = update;
    const isReplaced = patch.prompt !== undefined && resultHandling !== 'duplicate';
    const reason = isReplaced && target.nodeId ? findReason(target.nodeId) : undefined;
    if (!reason || !target.nodeId) return update;
    left.set(target.nodeId, reason);
    const { prompt: _, ...rest } = patch;
    return Object.keys(rest).length > 0 ? { ...update, patch: rest } : [];
  });
  return { operation: { ...operation, updates }, left };
}
