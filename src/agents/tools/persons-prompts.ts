import type { CanvasOperation } from '../../document/transactions/transaction-schema.ts';

/**
 * Removes the new prompts for some nodes from an update. `findReason` tells why the present prompt of a
 * node has to stay, and `left` are the nodes that keep theirs, with the reasons.
 */
export function keepPersonsPrompts(
  operation: CanvasOperation,
  findReason: (nodeId: string, prompt: string) => string | undefined,
): { operation: CanvasOperation; left: ReadonlyMap<string, string> } {
  const left = new Map<string, string>();
  if (operation.type !== 'updateNodes') return { operation, left };
  const updates = operation.updates.flatMap((update) => {
    const { target, patch, resultHandling } = update;
    const { nodeId } = target;
    const { prompt, ...rest } = patch;
    if (!nodeId || prompt === undefined || resultHandling === 'duplicate') return update;
    const reason = findReason(nodeId, prompt);
    if (!reason) return update;
    left.set(nodeId, reason);
    return Object.keys(rest).length > 0 ? { ...update, patch: rest } : [];
  });
  return { operation: { ...operation, updates }, left };
}
