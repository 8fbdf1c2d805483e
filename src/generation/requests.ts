import type { GenerationAnswer } from '../../shared/generation-answers.ts';
import type { NodePatch } from '../../shared/workflow-node.ts';

/** A request without the fields that nobody has set. */
export const withoutAbsent = (fields: Record<string, unknown>) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined));

/**
 * How a node waits for answers that come with its status. A job that was taken up again started
 * before this run; its result counts all the same.
 */
export function waitFor(pending: readonly GenerationAnswer[]): NodePatch {
  const starts = pending.flatMap(({ generationStartedAt }) =>
    generationStartedAt ? Date.parse(generationStartedAt) : [],
  );
  return {
    status: 'loading',
    ...(starts.length > 0 && { generationStartTime: Math.min(...starts) }),
  };
}
