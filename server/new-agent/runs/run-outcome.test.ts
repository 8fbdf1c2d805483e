/*
 * Checks the last message of a run whose model fell silent after its tools. endAfter builds a run
 * with just the fields that the message is made from, and each of its arguments becomes one
 * generation_observed event, in order.
 */
import { expect, test } from 'vitest';
import type { GenerationEvidence } from '../../../shared/agent/run.ts';
import type { AgentRunRecord } from '../store/run-record.ts';
import { buildPostToolFallbackText } from './run-outcome.ts';

type Job = GenerationEvidence['jobs'][number];

/**
 * The keys are the clientRefs of the nodes below, which is how n2 comes to be called "Boat" in the
 * expected text.
 */
const created = { ok: true, createdNodeIds: { owl: 'n1', boat: 'n2' } };
const nodes = [
  { clientRef: 'owl', type: 'Image', title: 'Owl' },
  { clientRef: 'boat', type: 'Image', title: 'Boat' },
];

/** The last words of a run with these generations, whose model says nothing. */
function endAfter(...observed: Job[][]) {
  const run = {
    canvasContext: {},
    workflowAgentState: {
      evidence: { latestToolSummaries: [{ ok: true, summary: 'queued n1, n2' }] },
    },
    toolResults: new Map([['c1', created]]),
    events: [
      { type: 'tool_call', toolCallId: 'c1', toolName: 'createNodes', input: { nodes } },
      ...observed.map((jobs) => ({ type: 'generation_observed', jobs })),
    ],
  } as unknown as AgentRunRecord;
  // Without tool failures, the text depends on the generations alone.
  return buildPostToolFallbackText(run, []);
}

const job = (nodeId: string, status: string, error?: string): Job => ({ nodeId, status, error });

test('a failed generation is named, unless it was made good', () => {
  const failed = [job('n1', 'succeeded'), job('n2', 'failed', 'No credit')];
  expect(endAfter(failed)).toBe('Not everything could be generated. "Boat": No credit.');
  // The later success replaces the failure of n2, so the message falls back to the last good tool
  // summary.
  expect(endAfter(failed, [job('n2', 'succeeded')])).toBe('Done. queued n1, n2.');
});
