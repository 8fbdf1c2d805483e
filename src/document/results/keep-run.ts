import type { WorkflowNode } from '../../../shared/workflow-node.ts';

/**
 * A node as another tab has saved it, with the generation that runs for it in this tab. Saved projects
 * contain no generations that are still running.
 */
export function keepRun(shown: WorkflowNode, saved: WorkflowNode): WorkflowNode {
  if (shown.status === 'queued') return { ...saved, status: 'queued' };
  const { status, generationJobId, generationStartTime, imageVariations, carouselIndex } = shown;
  const isRunning = status === 'loading' && generationJobId === saved.generationJobId;
  if (!isRunning || !generationJobId) return saved;
  return { ...saved, status, generationStartTime, imageVariations, carouselIndex };
}
