import { type Failure, messageOf } from '../../shared/failure.ts';
import { GENERATION_CANCELLED, type GenerationResult } from '../../shared/generation-answers.ts';
import type { NodePatch } from '../../shared/workflow-node.ts';

/** Whether the order may well go on, so that only its status tells what becomes of it. */
export const isAnswerLost = (error: unknown) =>
  ['DESKTOP_GENERATION_WAIT_TIMEOUT', 'INTERRUPTED'].includes(
    (error as Failure | undefined)?.code ?? '',
  );

/** Whether the order was stopped before it cost anything, and nobody waits for it. */
export const isCancelled = (error: unknown) => messageOf(error) === GENERATION_CANCELLED;

/**
 * How a node waits for answers that come with its status. A job that was taken up again started
 * before this run; its result counts all the same.
 */
export function waitFor(pending: readonly GenerationResult[]): NodePatch {
  const starts = pending.flatMap(({ generationStartedAt }) =>
    generationStartedAt ? Date.parse(generationStartedAt) : [],
  );
  return {
    status: 'loading',
    ...(starts.length > 0 && { generationStartTime: Math.min(...starts) }),
  };
}
