/*
 * Follows one workflow's evidence through a series of tool results, using real stores in a
 * temporary folder, and then checks the repair of garbled `createNodes` input on its own. The
 * first test builds on its own earlier steps: each result is added to the state that the previous
 * ones left, so their order matters.
 */
import { expect, test } from 'vitest';
import type { AgentToolResult } from '../../../shared/agent/run.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { openAgentStores } from '../store/agent-stores.ts';
import { newRun } from '../store/testing.ts';
import { repairBrokenCreateNodesInput } from './broken-tool-calls.ts';
import { createToolEvidence } from './tool-evidence.ts';

test('remembers what was made, connected and queued as far as it is still there', () => {
  const { runs, states } = openAgentStores(temporaryFolder('morlavex-evidence'), {});
  const record = createToolEvidence({ runs, states });
  const run = runs.createRunRecord(newRun());
  // Feeds one result to the recorder and returns the state as stored afterwards. The tool's name
  // doubles as call id, and a result counts as successful unless the given fields say otherwise.
  const learn = (toolName: string, result: Partial<AgentToolResult>, input = {}) => {
    const call = { toolCallId: toolName, toolName, input, frontendExecuted: true };
    record(run, call, { ok: true, toolCallId: toolName, toolName, ...result });
    return states.getWorkflowAgentState('boat');
  };
  const link = (sourceId: string) => ({ sourceId, targetId: 'clip' });
  const made = [link('frame'), link('style'), link('sound')];
  const done = (fields: object) => ({
    appliedOperations: [{ type: 'any', operationIndex: 0, ...fields }],
  });

  learn('createNodes', { createdNodeIds: { still: 'frame', clip: 'clip' } });
  const connected = learn('connectNodes', done({ connections: made }));
  expect(connected.evidence.graphEdges).toEqual(made);
  // The source is named by its `clientRef`, which the creation above mapped to `frame`. Of the
  // three links into `clip`, this removes the one from `frame`; deleting `sound` then leaves only
  // the one from `style`.
  const connections = [{ source: { clientRef: 'still' }, target: { nodeId: 'clip' } }];
  learn('disconnectNodes', done({}), { connections });
  const left = learn('deleteNodes', done({ nodeIds: ['sound'] }));
  expect(left.evidence.graphEdges).toEqual([link('style')]);

  // A rejection by the user shows up in the summaries but not among the failed tools, whereas the
  // failed update below appears in both.
  learn('deleteNodes', { ok: false, error: 'User rejected this tool call' });
  learn('updateNodes', { ok: false, error: 'No such node' });
  const { evidence, queueLedger } = learn('queueNodes', {
    queueRunId: 'queue-1',
    queuedNodeIds: ['clip'],
  });
  expect(evidence).toMatchObject({
    createdNodeIds: { still: 'frame', clip: 'clip' },
    latestCreatedNodeIds: ['frame', 'clip'],
    queuedNodeIds: ['clip'],
    failedTools: [{ toolName: 'updateNodes', error: 'No such node' }],
  });
  expect(evidence.latestToolSummaries.map(({ summary }) => summary)).toEqual([
    'created still=frame, clip=clip',
    'connectNodes completed',
    'disconnectNodes completed',
    'deleteNodes completed',
    'User rejected this tool call',
    'No such node',
    'queued clip',
  ]);
  expect(queueLedger.jobs).toMatchObject([{ runId: 'queue-1', nodeId: 'clip', status: 'queued' }]);
  // The run carries its own copy of the workflow's state, which must include the ledger entry and
  // not just the evidence.
  expect(run.workflowAgentState.queueLedger).toEqual(queueLedger);
});

const place = { clientRef: 'boat', type: 'Video', position: { x: 0, y: 0 } };

// In the first case the text "4" inside the key has to come out as the number 4 under `settings`.
// In the second, the shape is read from a key within `settings`. The last three have no garbled
// key or no list at all, so there is nothing to repair.
test.each([
  {
    nodes: [
      { ...place, 'title\\":\\"Boat\\",\\"videoDuration\\":\\"4\\",\\"prompt': 'In the rain' },
    ],
    repaired: [{ ...place, title: 'Boat', prompt: 'In the rain', settings: { videoDuration: 4 } }],
  },
  {
    nodes: [{ ...place, settings: { videoModel: 'veo', 'aspectRatio":"16:9","x': 1 } }],
    repaired: [{ ...place, settings: { videoModel: 'veo', aspectRatio: '16:9' } }],
  },
  { nodes: [{ ...place, title: 'Boat' }, { type: 'Image' }], repaired: undefined },
  { nodes: [place], repaired: undefined },
  { nodes: 'A boat', repaired: undefined },
])('reads nodes out of their garbled keys: $nodes', ({ nodes, repaired }) => {
  const found = repairBrokenCreateNodesInput({ nodes });
  // `objectContaining` lets a repaired node have further fields, while an expected `undefined`
  // passes through `&&` and is compared as it is.
  expect(found).toEqual(
    repaired && { nodes: repaired.map((node) => expect.objectContaining(node)) },
  );
});
