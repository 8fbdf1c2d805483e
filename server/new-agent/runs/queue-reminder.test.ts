/*
 * Checks when an order to generate counts as forgotten, on short invented runs. Each step joins a
 * tool call with its result, and `isForgotten` spreads the steps over the three record fields that
 * the check reads: message, events and results.
 */
import { expect, test } from 'vitest';
import type { AgentToolCall, AgentToolResult } from '../../../shared/agent/run.ts';
import type { AgentRunRecord } from '../store/run-record.ts';
import { isGenerationForgotten } from './queue-reminder.ts';

type Step = Pick<AgentToolCall, 'toolName' | 'input'> & { result: Partial<AgentToolResult> };

/**
 * Names 'boat' as the one image node. The update of 'note' gets the same result, but its target is
 * not in this list and so does not count.
 */
const appliedNodeControls = [{ nodeId: 'boat', type: 'Image' as const }];
const done = { ok: true, appliedNodeControls };
const create: Step = { toolName: 'createNodes', input: {}, result: done };
const update = (patch: object, nodeId = 'boat'): Step => ({
  toolName: 'updateNodes',
  input: { updates: [{ target: { nodeId }, patch }] },
  result: done,
});
const queue: Step = { toolName: 'queueNodes', input: {}, result: { ok: true } };
/**
 * The result has to carry `toolName` itself, since a refusal is searched for among the results and
 * not among the calls.
 */
const refused: Step = {
  ...queue,
  result: { ok: false, error: 'User rejected this tool call', toolName: 'queueNodes' },
};

const isForgotten = (steps: readonly Step[], message = 'Generate the picture') => {
  // The place in the list serves as the id that links an event to its result.
  const calls = steps.map((step, place) => ({ ...step, toolCallId: `${place}` }));
  return isGenerationForgotten({
    message,
    events: calls.map((call) => ({ type: 'tool_call', ...call })),
    toolResults: new Map(calls.map(({ toolCallId, result }) => [toolCallId, result])),
  } as unknown as AgentRunRecord);
};

test.each([
  ['a new node', [create], true],
  ['another prompt', [update({ prompt: 'Fog' })], true],
  [
    'another shape for a node that was generated before',
    [queue, update({ aspectRatio: '1:1' })],
    true,
  ],
  ['another name', [update({ title: 'Fog' })], false],
  ['another text for a note', [update({ prompt: 'Fog' }, 'note')], false],
  ['a node that was generated since', [create, queue], false],
  ['a change after the person said no', [create, refused, update({ prompt: 'Fog' })], false],
  ['a failed change', [{ ...create, result: { ok: false } }], false],
] as const)('after %s, a reminder to generate is due: %s', (_, steps, isDue) => {
  expect(isForgotten(steps)).toBe(isDue);
});

// The node is created just as in the first case; only the intent read from the message makes the
// difference.
test('nobody is reminded of what was not ordered', () => {
  expect(isForgotten([create], 'Prepare the boat, the photo comes later')).toBe(false);
});
