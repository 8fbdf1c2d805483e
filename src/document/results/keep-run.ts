import type { WorkflowNode } from '../../../shared/workflow-node.ts';

/**
 * A node as another tab has saved it, with the generation that runs for it in this tab. Saved projects
 * contain no generations that are still running.
 */
export function keepRun(shown: WorkflowNode, saved: WorkflowNode): WorkflowNode {
  if (shown.status === 'queued') return { ...saved, status: 'queued' };
  const { status, generationJobId, generationStartTime, imageVariations, carouselIndex } = shown;
  // The note that another window has ordered it is not saved with the project.
  const isNoted = status === 'error' && saved.status === 'idle';
  if (isNoted && generationJobId && generationJobId === saved.generationJobId) {
    return { ...saved, status, errorMessage: shown.errorMessage };
  }
  const isRunning = status === 'loading' && generationJobId === saved.generationJobId;
  if (!isRunning || !generationJobId) return saved;
  return { ...saved, status, generationStartTime, imageVariations, carouselIndex };
}
