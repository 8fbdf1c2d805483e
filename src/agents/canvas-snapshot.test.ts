/*
 * Checks what agents are told about the canvas: the description of nodes and edges, the abilities
 * worked out for a node, and the choice of models. Nodes come from a test factory and go straight
 * through the builders, without a store. The abilities are compared in part, so a row of the table
 * names only what matters to it.
 */
import { expect, test } from 'vitest';
import type { NodeType, WorkflowNode } from '../../shared/workflow-node.ts';
import { makeNode } from '../../tests/kit/make-node.ts';
import { CAPABILITIES } from '../document/transactions/testing.ts';
import { buildCanvasCapabilities } from './canvas-capabilities.ts';
import { buildAgentCanvasContext, getNodeAffordances } from './canvas-snapshot.ts';

/**
 * Everything but the nodes is fixed and nearly empty, so a difference in the result comes from the
 * nodes.
 */
const contextOf = (...nodes: WorkflowNode[]) =>
  buildAgentCanvasContext({
    workflowId: 'w',
    workflowTitle: 'W',
    nodes,
    groups: [],
    selectedNodeIds: [],
    recentlyCreatedNodeIds: [],
    availableReferenceAssets: [],
    capabilities: CAPABILITIES,
    viewport: { x: 0, y: 0, zoom: 1, width: 9, height: 9, centerCanvasX: 4, centerCanvasY: 4 },
  });

test('agents see what a node is made from and nothing that is secret or heavy', () => {
  // The key is put into an error message, the place where a provider's answer could carry it to an
  // agent.
  const key = 'sk-1234567890abcdef';
  const { nodes, edges, queueSummary, ...context } = contextOf(
    makeNode('a', 'Image', {
      parentIds: ['b', 'c'],
      status: 'error',
      errorMessage: `Refused: ${key}`,
      resultUrl: '/library/images/a.png',
      customWidth: 500,
      promptChips: [{ prompt: 'Hat', thumbnailUrl: 'data:image/png;base64,AAAA' }],
      generationInputs: [
        {
          parentNodeId: 'b',
          parentNodeType: 'Image',
          role: 'image',
          sourceKind: 'result-url',
          sourceUrl: 'https://example.com/signed?token=1',
        },
      ],
    }),
  );
  // Two parents give two edges, in the order of `parentIds`.
  expect(edges).toEqual([
    { parentId: 'b', childId: 'a' },
    { parentId: 'c', childId: 'a' },
  ]);
  // The whole node is compared, so a leaked field would fail here. The result's address, the
  // width, the thumbnail and the signed `sourceUrl` are all gone.
  expect(nodes[0]).toEqual({
    id: 'a',
    type: 'Image',
    x: 0,
    y: 0,
    prompt: '',
    model: '',
    parentIds: ['b', 'c'],
    status: 'error',
    errorMessage: 'Refused: [redacted]',
    promptChips: [{ prompt: 'Hat' }],
    generationInputs: [
      { parentNodeId: 'b', parentNodeType: 'Image', role: 'image', sourceKind: 'result-url' },
    ],
  });
  // No queue context was passed, so the idle one fills in, while the failed node is found by its
  // status.
  expect(queueSummary).toMatchObject({ isExecuting: false, errorNodeIds: ['a'] });
  expect(context).not.toHaveProperty('queueContext');
});

const made = { status: 'success', resultUrl: '/library/a' } as const;

// A frame time of 0 is a real moment, the start of the clip, and must count as a selected frame. A
// loading image can be generated but not queued a second time.
test.each([
  ['Image', made, { canReadImage: true, canUseAsImageInput: true, activeOutputKind: 'image' }],
  [
    'Image',
    { selectedVideoFrameTime: 0 },
    { canReadImage: false, canUseAsImageInput: true, hasSelectedFrame: true },
  ],
  ['Image', { status: 'loading' }, { canGenerate: true, canQueue: false, hasResult: false }],
  ['Video', made, { canUseAsVideoInput: true, canReadImage: false, activeOutputKind: 'video' }],
  ['Audio Trim', made, { canGenerate: false, activeOutputKind: 'none' }],
  ['Style', made, { canUseAsReference: true, canQueue: false }],
] as [NodeType, Partial<WorkflowNode>, object][])('%s %j can do %j', (type, fields, can) => {
  expect(getNodeAffordances(makeNode('n', type, fields))).toMatchObject(can);
});

test('agents choose from models that are switched on and paid for, however a clip model is named', () => {
  const capabilities = buildCanvasCapabilities({
    enabledModels: ['gemini-flash', 'gpt-image-2', 'kie-veo3'],
    validatedProviderIds: ['google', 'kie'],
  });
  // `gpt-image-2` is enabled but its provider isn't connected: it is missing from the models and
  // still listed among the enabled ids.
  const { imageModels, videoModels, enabledModelIds } = capabilities;
  expect(imageModels.map(({ id }) => id)).toEqual(['gemini-flash']);
  expect(videoModels.map(({ id }) => id)).toEqual(['kie-veo3']);
  expect(enabledModelIds).toContain('gpt-image-2');
});
