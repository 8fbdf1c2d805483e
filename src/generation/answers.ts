import { type Failure, messageOf } from '../../shared/failure.ts';
import { GENERATION_CANCELLED, type GenerationResult } from '../../shared/generation-answers.ts';
import type { NodePatch } from '../../shared/workflow-node.ts';

/** Whether the answer was lost while the order may still be running. Its status tells the outcome. */
export const isAnswerLost = (error: unknown) =>
  ['DESKTOP_GENERATION_WAIT_TIMEOUT', 'INTERRUPTED'].includes(
    (error as Failure | undefined)?.code ?? '',
  );

/** Whether the order was cancelled before it cost anything. */
export const isCancelled = (error: unknown) => messageOf(error) === GENERATION_CANCELLED;

/**
 * The change to a node whose results come later. A continued job started before this run, so the
 * node takes over its start time. Otherwise its result would look outdated.
 */
export function pendingPatch(pending: readonly GenerationResult[]): NodePatch {
  const starts = pending.flatMap(({ generationStartedAt }) =>
    generationStartedAt ? Date.parse(generationStartedAt) : [],
  );
  return {
    status: 'loading',
    ...(starts.length > 0 && { generationStartTime: Math.min(...starts) }),
  };
}
