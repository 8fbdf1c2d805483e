/*
 * Gives tests a canvas that agent tools can edit, without a window or a provider. execute runs one
 * tool call against the open canvas, and describe builds the context an agent would get from the
 * nodes and groups as they are at that moment. Both work on the same store and the same
 * capabilities, so a change made by execute shows in the next describe.
 */
import type { AgentToolCall } from '../../shared/agent/run.ts';
import { MORLAVEX_MANAGED_MEDIA_MODELS } from '../../shared/morlavex-managed-models.ts';
import { buildCanvasCapabilities } from '../../src/agents/canvas-capabilities.ts';
import { buildAgentCanvasContext } from '../../src/agents/canvas-snapshot.ts';
import { createAgentCanvasTools } from '../../src/agents/canvas-tools.ts';
import { EMPTY_DOCUMENT } from '../../src/document/document.ts';
import { createCanvas } from '../../src/document/store.ts';

/**
 * Opens a canvas with every managed model for an agent. The queue accepts its nodes but generates
 * nothing.
 */
export function openAgentCanvas(workflowId = 'film') {
  const canvas = createCanvas();
  canvas.open(EMPTY_DOCUMENT, { workflowId });
  const capabilities = buildCanvasCapabilities({
    enabledModels: MORLAVEX_MANAGED_MEDIA_MODELS.map(({ id }) => id),
    validatedProviderIds: ['morlavex'],
  });
  // Counts up so that each accepted run has an id of its own, queue-1, queue-2 and so on, within
  // this canvas.
  let runs = 0;
  const tools = createAgentCanvasTools({
    canvas,
    queue: {
      triggerQueue: ({ targetNodeIds = [] }) => ({
        ok: true,
        runId: `queue-${++runs}`,
        skippedNodeIds: [],
        enqueuedNodeIds: [...targetNodeIds],
      }),
      findNodesToStart: ({ targetNodeIds = [] }) => targetNodeIds,
      hasUnqueuedInputs: () => false,
    },
    getCapabilities: () => capabilities,
    getReferenceAssets: () => [],
    findRefusal: () => undefined,
    findWrittenNodeId: () => undefined,
    findUnfinishedNodeId: () => undefined,
  });
  // Taken after canvas.open, so the calls name this opening of the workflow as their target. Read
  // earlier, it would describe the state before the document was opened.
  const { openings } = canvas.getState();
  const origin = { runId: 'run', target: { workflowId, openings } };
  return {
    canvas,
    execute: (call: Pick<AgentToolCall, 'toolCallId' | 'toolName' | 'input' | 'turnIntent'>) =>
      tools.executeToolCall(call, origin),
    describe() {
      const { nodes, groups } = canvas.getState();
      return buildAgentCanvasContext({
        workflowId,
        workflowTitle: 'A film',
        nodes,
        groups,
        capabilities,
        selectedNodeIds: [],
        recentlyCreatedNodeIds: [],
        availableReferenceAssets: [],
        viewport: { x: 0, y: 0, zoom: 1, width: 1, height: 1, centerCanvasX: 0, centerCanvasY: 0 },
      });
    },
  };
}
