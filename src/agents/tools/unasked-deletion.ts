import type { TurnConsent } from '../../../shared/agent/turn-consent.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import type { Canvas } from '../../document/store.ts';
import type { RunRecord } from './run-record.ts';

/** Whether the assistant would delete something that the person's message doesn't ask for. */
export function isUnaskedDeletion(
  targets: readonly WorkflowNode[],
  { deletion }: Pick<TurnConsent, 'deletion'>,
  { record, getNode }: { record: RunRecord; getNode: Canvas['getNode'] },
) {
  const { createdIds, creations, originals, orders, failure } = record;
  if (deletion === 'any' || targets.every(({ id }) => createdIds.has(id))) return false;
  // Whatever the words are, an assistant that does nothing but delete was asked to.
  if (!deletion) return creations.length > 0 || originals.size > 0 || orders.size > 0;
  if (targets.every(({ id }) => deletion.includes(id))) return false;
  // "Delete the one beside the harbour" names only a card that stays. An assistant that has failed to
  // delete something may take the next best card instead.
  const isBesideNamed =
    failure?.toolName !== 'deleteNodes' &&
    deletion.length > 0 &&
    deletion.every((id) => getNode(id));
  return !isBesideNamed || targets.some(({ id }) => deletion.includes(id));
}
