import { Failure } from '../../shared/failure.ts';
import { ALL_MODEL_IDS } from '../../shared/providers.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { mendNode } from '../../src/document/mend-nodes.ts';
import type { Canvas } from '../../src/document/store.ts';
import { createNodeChanges } from '../../src/generation/node-changes.ts';
import { createGenerationRunner } from '../../src/generation/runner.ts';

/** The ids of all models, as if all were enabled and had a key. */
export const active: ReadonlySet<string> = new Set(ALL_MODEL_IDS);

type ExtractLastVideoFrame = (clip: WorkflowNode) => Promise<string>;

/** The requests that the window sends when "Generate" is pressed in the panel of a card. */
export function pressGenerate(
  canvas: Canvas,
  extractLastVideoFrame: ExtractLastVideoFrame,
  id = 'node',
) {
  mendNode(canvas, id, active);
  return orderNode(canvas, extractLastVideoFrame, id);
}

/**
 * The requests that the window sends for a card whose panel isn't open. Empty if it refuses the order.
 */
export async function orderNode(
  canvas: Canvas,
  extractLastVideoFrame: ExtractLastVideoFrame,
  id = 'node',
) {
  const requests: Record<string, unknown>[] = [];
  const refuse = async ({ jobId, runId, ...request }: Record<string, unknown>) => {
    requests.push(request);
    throw new Failure('Nothing is made here');
  };
  const runner = createGenerationRunner({
    canvas,
    updateNode: createNodeChanges(canvas),
    activeModelIds: () => active,
    resolveWorkflowId: async () => 'project',
    generateImage: refuse,
    generateVideo: refuse,
    extractLastVideoFrame,
    measureSource: async () => undefined,
    freezeFrame: async () => ({ resultUrl: '', sourceTimeSeconds: 0 }),
    trimVideo: async () => ({ url: '' }),
    trimAudio: async () => ({ url: '' }),
    onResults() {},
    cancelGeneration: async () => ({}),
  });
  await runner.handleGenerate(id);
  return requests;
}
