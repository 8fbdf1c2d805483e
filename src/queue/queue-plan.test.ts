/*
 * Tests how a plan picks and orders nodes, what text signs a node's settings, and how a request is
 * answered for a given queue. Plans are built from small made-up graphs, and the request cases
 * share one set of nodes and differ in the queue and the request.
 */
import { expect, test, vi } from 'vitest';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { makeNode } from '../../tests/kit/make-node.ts';
import { createBlankNode } from '../document/node-factory.ts';
import { planRequest, type QueueRequest } from './plan-request.ts';
import { EMPTY_QUEUE, type QueueJob, type QueueState } from './queue-job.ts';
import { buildQueuePlan, signInputs } from './queue-plan.ts';

/**
 * Both fields matter: with status "success" and a result URL the node counts as having output.
 */
const made = { status: 'success', resultUrl: '/a.png' } as const;
const image = (id: string, fields: Partial<WorkflowNode> = {}) =>
  makeNode(id, 'Image', { prompt: id, ...fields });

test('what needs nothing of one another is made in the order in which the person made it', () => {
  // The ids come from the real factory, because levels are sorted by id as text. The expected
  // order therefore holds only while new ids sort in the order of their creation. With twelve of
  // them a plain counter would fail, since "10" sorts before "2".
  const ids = Array.from({ length: 12 }, () => createBlankNode('Image', 0, 0)).map(({ id }) => id);
  const nodes = ids.map((id) => image(id));
  // The targets are passed in reverse, so the result cannot simply echo their order.
  const { parallelGroups } = buildQueuePlan(nodes, ids.toReversed(), { mode: 'targets_only' });
  expect(parallelGroups).toEqual([ids]);
});

// In each case c is the only target, and whatever else shows up in the levels was found by walking
// up its parents.
test.each([
  {
    what: 'a parent without a result goes first, one with a result stays as it is',
    nodes: [image('a', made), image('b'), image('c', { parentIds: ['b', 'a'] })],
    levels: [['b'], ['c']],
  },
  {
    what: 'a target is made again, whatever it has',
    nodes: [image('c', made)],
    levels: [['c']],
  },
  {
    what: 'a chain goes up through texts, and each node comes once',
    nodes: [
      image('a'),
      makeNode('t', 'Text', { parentIds: ['a'] }),
      image('b2', { parentIds: ['t'] }),
      image('b1', { parentIds: ['a'] }),
      makeNode('c', 'Video', { parentIds: ['b2', 'b1', 'gone'] }),
    ],
    levels: [['a', 'b2'], ['b1'], ['c']],
  },
  {
    what: 'an empty image that only hands a picture on is not made',
    nodes: [
      image('a', made),
      makeNode('empty', 'Image', { parentIds: ['a'] }),
      image('c', { parentIds: ['empty'] }),
    ],
    levels: [['c']],
  },
  {
    what: 'an old result counts after a failed run',
    nodes: [image('a', { ...made, status: 'error' }), image('c', { parentIds: ['a'] })],
    levels: [['c']],
  },
])('$what', ({ nodes, levels }) => {
  // In the chain case, t is walked through but gets no job, so b2 has no planned parent and shares
  // the first level with a. b1 needs a directly and comes second, and c waits for both. The id
  // "gone" belongs to no node and is ignored.
  const plan = buildQueuePlan(nodes, ['c'], { mode: 'dependency_graph' });
  expect(plan.parallelGroups).toEqual(levels);
});

// Run in both modes because each gathers its nodes differently, while the filter for imported
// nodes comes after either.
test.each(['targets_only', 'dependency_graph'] as const)(
  'what people brought themselves stays as it is, unless it is asked for by itself: %s',
  (mode) => {
    const photo = image('Anna sideways', { ...made, model: 'Upload', isUploadedAsset: true });
    const nodes = [photo, image('fox', { ...made, parentIds: [photo.id] })];
    const ids = nodes.map(({ id }) => id);
    // Both nodes are targets in each call, so being a target is not enough for an imported node;
    // it must also be listed in remakeNodeIds.
    const plannedWith = (remakeNodeIds?: string[]) =>
      buildQueuePlan(nodes, ids, { mode, remakeNodeIds }).jobs.map(({ nodeId }) => nodeId);
    expect(plannedWith()).toEqual(['fox']);
    expect(plannedWith([photo.id])).toEqual(ids);
  },
);

// Saved queues hold this text, so a changed field or order would make their jobs look outdated.
test('the signature is the stored text: fixed fields in a fixed order, absent ones left out', () => {
  // x is not among the signed fields and must not appear, while trimEnd must, because 0 is a value
  // and only undefined fields are dropped.
  const node = image('a', { variationCount: 2, x: 9, parentIds: ['p'], trimEnd: 0 });
  expect(signInputs(node)).toBe(
    '{"id":"a","type":"Image","prompt":"a","parentIds":["p"],"model":"","variationCount":2,"trimEnd":0}',
  );
});

/**
 * Takes a job from a real plan so that all required fields are filled, then replaces the random
 * run id with a fixed one. Fields given by a case come last and win.
 */
const job = (nodeId: string, fields: Partial<QueueJob> = {}): QueueJob => {
  const { jobs } = buildQueuePlan([image(nodeId)], [nodeId], { mode: 'targets_only' });
  return { ...jobs[0]!, runId: 'r', jobId: `r:${nodeId}`, ...fields };
};
const held = (nodeId: string, runId: string) => job(nodeId, { runId, held: true });
const queueOf = (...jobs: QueueJob[]): QueueState => ({ jobs, runs: [] });
/**
 * Matches only the start of the message, so the rest of its wording may change.
 */
const MIXED = expect.stringMatching(/^Queue each existing held run separately/);

// The answer lists just the fields that matter to a case. For the targets a, b, b with a running,
// the repeated b is dropped, a is skipped as live, and b alone is queued.
test.each<{
  what: string;
  queue?: QueueState;
  request: QueueRequest;
  answer: Record<string, unknown>;
}>([
  {
    what: 'no target',
    request: { targetNodeIds: [''], forceNodeIds: ['a'] },
    answer: { ok: false, error: 'No queue target was provided' },
  },
  {
    what: 'nothing that can be made',
    request: { targetNodeIds: ['text', 'gone'] },
    answer: { ok: false, error: 'No eligible nodes to queue' },
  },
  {
    what: 'a loop',
    request: { targetNodeId: 'loop-a', mode: 'dependency_graph' },
    answer: { ok: false, error: 'Queue ordering failed', skippedNodeIds: [] },
  },
  {
    what: 'a node that is queued',
    queue: queueOf(job('a')),
    request: { targetNodeId: 'a' },
    answer: {
      ok: false,
      skippedNodeIds: ['a'],
      error: 'All requested nodes are already queued or generating',
    },
  },
  {
    what: 'a node whose result of an earlier session is awaited',
    request: { targetNodeId: 'loading' },
    answer: { ok: false, skippedNodeIds: ['loading'] },
  },
  {
    what: 'one that runs and one that is new',
    queue: queueOf(job('a', { status: 'running' })),
    request: { targetNodeIds: ['a', 'b', 'b'] },
    answer: { ok: true, enqueuedNodeIds: ['b'], skippedNodeIds: ['a'] },
  },
  {
    what: 'a held node',
    queue: queueOf(held('a', 'one')),
    request: { targetNodeId: 'a' },
    answer: { ok: true, enqueuedNodeIds: ['a'], runId: 'one' },
  },
  {
    what: 'a held node that is to stay held',
    queue: queueOf(held('a', 'one')),
    request: { targetNodeId: 'a', autoStart: false },
    answer: { ok: false, skippedNodeIds: ['a'] },
  },
  {
    what: 'held nodes of two runs',
    queue: queueOf(held('a', 'one'), held('b', 'two')),
    request: { targetNodeIds: ['a', 'b'] },
    answer: { ok: false, skippedNodeIds: ['a', 'b'], error: MIXED },
  },
  {
    what: 'a held node and a new one',
    queue: queueOf(held('a', 'one')),
    request: { targetNodeIds: ['a', 'b'] },
    answer: { ok: false, skippedNodeIds: ['a', 'b'], error: MIXED },
  },
])('a request for $what', ({ queue = EMPTY_QUEUE, request, answer }) => {
  // The loop case makes the planner log an error, which is expected here and would clutter the
  // output.
  vi.spyOn(console, 'error').mockReturnValue();
  // The node "loading" has no job in the queue, so only its status keeps it from being queued. The
  // two loop nodes do no harm elsewhere, since they are visited only when targeted.
  const nodes = [
    image('a'),
    image('b'),
    makeNode('text', 'Text'),
    image('loading', { status: 'loading' }),
    image('loop-a', { parentIds: ['loop-b'] }),
    image('loop-b', { parentIds: ['loop-a'] }),
  ];
  const planned = planRequest(queue, nodes, request);
  expect(planned.answer).toMatchObject(answer);
  // An accepted request must bring an addition and a refused one must not. This holds for these
  // cases because none repeats a run id, which would be accepted without an addition.
  expect(Boolean(planned.addition)).toBe(answer.ok);
});
