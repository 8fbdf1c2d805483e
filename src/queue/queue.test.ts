import { beforeEach, expect, test, vi } from 'vitest';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { makeNode } from '../canvas/testing.ts';
import { isExecuting } from './queue-job.ts';
import { asSaved, createFakeProvider, createFakeStorage, openWindow } from './testing.ts';

beforeEach(() => {
  vi.spyOn(console, 'debug').mockReturnValue();
});

const image = (id: string, fields: Partial<WorkflowNode> = {}) =>
  makeNode(id, 'Image', { prompt: id, ...fields });
const made = { status: 'success', resultUrl: '/old.png' } as const;
const OUTDATED = expect.stringMatching(/^Queue input changed after this job was planned/);

test('five images and three videos are made at once, and each end lets the next one in', async () => {
  const ids = (kind: string, count: number) =>
    Array.from({ length: count }, (_, index) => `${kind}${index}`);
  const nodes = [
    ...ids('i', 7).map((id) => image(id)),
    ...ids('v', 4).map((id) => makeNode(id, 'Video', { prompt: id })),
  ];
  const { queue, provider, states, node } = await openWindow(nodes);
  queue.triggerQueue({ targetNodeIds: nodes.map(({ id }) => id) });
  const running = () => states().filter((state) => state.endsWith('running')).length;
  expect(running()).toBe(8);
  expect(node('i5').status).toBe('queued');
  const [first, second] = provider.underWay();
  await provider.finish(first!);
  expect(node('i5').status).toBe('loading');
  await provider.finish(second!, 'thrown');
  expect(node('i6').status).toBe('loading');
  expect(node('i1')).toMatchObject({ status: 'error', errorMessage: 'The connection broke' });
  while (provider.underWay()[0]) await provider.finish(provider.underWay()[0]!);
  expect(isExecuting(queue.store.getState())).toBe(false);
});

const chain = [
  image('a'),
  image('b', { parentIds: ['a'] }),
  image('c', { parentIds: ['b'] }),
  image('other'),
];
const all = { targetNodeIds: ['a', 'b', 'c', 'other'] };

test('what needs a failed node is blocked, and says so', async () => {
  const { queue, provider, states, node } = await openWindow(chain);
  const { runId } = queue.triggerQueue(all);
  await provider.finish(`${runId}:a`, 'error');
  expect(states()).toEqual(['a failed', 'other running', 'b blocked', 'c blocked']);
  expect(node('a').errorMessage).toBe('No credit');
  expect(node('c').errorMessage).toBe('Blocked: an upstream node in this queue run failed.');
});

test('independent jobs wait for a failed node until it is made after all, or they are cancelled', async () => {
  const { queue, provider, states } = await openWindow(chain);
  const { runId } = queue.triggerQueue({ ...all, failurePolicy: 'continue_independent' });
  await provider.finish(`${runId}:a`, 'error');
  expect(states()).toEqual(['a failed', 'other running', 'b queued', 'c queued']);
  const again = queue.triggerQueue({ targetNodeId: 'a' });
  await provider.finish(`${again.runId}:a`);
  expect(states()).toContain('b running');
  queue.cancelQueue();
  expect(states()).toEqual([
    ...['a failed', 'other cancelled', 'b cancelled', 'c cancelled'],
    'a done',
  ]);
});

test.each<{ what: string; parent: Partial<WorkflowNode>; starts: boolean }>([
  { what: 'has nothing', parent: { prompt: 'a' }, starts: false },
  { what: 'failed, and has an older picture', parent: { ...made, status: 'error' }, starts: true },
  { what: 'is empty and passes a picture on', parent: { parentIds: ['made'] }, starts: true },
  { what: 'has a task of its own', parent: { prompt: 'a', parentIds: ['made'] }, starts: false },
  { what: 'is empty in a loop', parent: { parentIds: ['b'] }, starts: false },
])('a node whose input $what: starts is $starts', async ({ parent, starts }) => {
  const { queue, node } = await openWindow([
    image('made', made),
    makeNode('a', 'Image', parent),
    image('b', { parentIds: ['a'] }),
  ]);
  queue.triggerQueue({ targetNodeId: 'b' });
  expect(node('b').status).toBe(starts ? 'loading' : 'queued');
});

test('a changed node is not made as it was planned, unless its prompt was being improved', async () => {
  const { canvas, queue, node, improve } = await openWindow([
    ...chain,
    image('x', { parentIds: ['a'] }),
  ]);
  const write = (id: string) => canvas.edit({ kind: 'patch', id, patch: { prompt: 'new' } });
  improve('x', true);
  queue.triggerQueue({ targetNodeIds: ['a', 'b', 'c', 'x'] });
  write('b');
  write('x');
  expect(node('b')).toMatchObject({ status: 'error', errorMessage: OUTDATED });
  expect(node('c').status).toBe('error');
  improve('x', false);
  expect(node('x').status).toBe('queued');
});

test('held jobs wait for a request that sets them free, and are made as they are by then', async () => {
  const { canvas, queue, states } = await openWindow(chain);
  queue.triggerQueue({ targetNodeIds: ['a', 'b'], autoStart: false });
  expect(isExecuting(queue.store.getState())).toBe(false);
  expect(states()).toEqual(['a queued', 'b queued']);
  queue.triggerQueue({ targetNodeId: 'c', autoStart: false });
  canvas.edit({ kind: 'patch', id: 'a', patch: { prompt: 'new' } });
  queue.startNodes(['a', 'b', 'c', 'other']);
  expect(states()).toEqual(['a running', 'b queued', 'c queued', 'other running']);
  expect(queue.store.getState().jobs.some(({ held }) => held)).toBe(false);
});

test('cancelled nodes look as before, late results are dropped, and they can be made again', async () => {
  const { queue, provider, states, node } = await openWindow([image('a', made), ...chain.slice(1)]);
  const { runId } = queue.triggerQueue(all);
  queue.cancelQueueNode('a');
  expect(states()).toEqual(['a cancelled', 'other running', 'b cancelled', 'c cancelled']);
  expect(node('b').status).toBe('idle');
  const again = queue.triggerQueue({ targetNodeId: 'a' });
  await provider.finish(`${runId}:a`);
  expect(node('a')).toMatchObject({ status: 'loading', resultUrl: '/old.png' });
  await provider.finish(`${again.runId}:a`);
  expect(states().at(-1)).toBe('a done');
});

test('a deleted node blocks what needs it, and undo brings it back at rest', async () => {
  const { canvas, queue, states, node } = await openWindow(chain);
  queue.triggerQueue({ targetNodeIds: ['a', 'b', 'c'] });
  canvas.edit({ kind: 'remove', ids: ['a'] });
  expect(states()).toEqual(['b blocked', 'c blocked']);
  expect(canvas.undo()).toBe(true);
  expect(node('a').status).toBe('idle');
});

test('after a restart a running job goes on under its id, and a queued one waits for its turn', async () => {
  const nodes = [...chain.slice(0, 2), image('old', made), image('quick')];
  const before = await openWindow(nodes);
  const { runId } = before.queue.triggerQueue({ targetNodeIds: ['a', 'b', 'old', 'quick'] });
  await before.provider.finish(`${runId}:quick`);
  // The last change of the queue did not reach the disk any more.
  const [key, text] = [...before.storage.texts][0]!;
  before.storage.texts.set(key, text.replace('"status":"done"', '"status":"running"'));
  before.queue.close();

  const { provider, storage } = before;
  const after = await openWindow(asSaved(before.canvas.getState().nodes), { provider, storage });
  expect(after.states()).toEqual(['a running', 'old running', 'quick done', 'b queued']);
  expect(after.node('old')).toMatchObject({ status: 'loading', resultUrl: '/old.png' });
  await provider.finish(`${runId}:a`);
  await provider.finish(`${runId}:old`);
  await provider.finish(`${runId}:b`);
  expect(isExecuting(after.queue.store.getState())).toBe(false);
  expect(provider.jobs.size).toBe(4);
});

test('each project keeps its own queue while another one is open', async () => {
  const { canvas, queue, provider, storage, states, open } = await openWindow(chain);
  queue.triggerQueue(all);
  const first = asSaved(canvas.getState().nodes);
  await open([image('z')], 'other');
  expect(states()).toEqual([]);
  queue.triggerQueue({ targetNodeId: 'z' });
  await open(first, 'w');
  expect(states()).toEqual(['a running', 'other running', 'b queued', 'c queued']);
  expect([...storage.texts.keys()]).toEqual([
    'morlavex.queue.runtime.v1:w',
    'morlavex.queue.runtime.v1:other',
  ]);
  expect(provider.jobs.size).toBe(3);
});

test.each([
  ['of a later version', { version: 2 }],
  ['of another project', { workflowId: 'x' }],
  ['with a broken job', { queue: [null, { nodeId: 'a' }] }],
])('a snapshot %s is left alone, and nobody waits for it', async (_, damage) => {
  const before = await openWindow(chain);
  before.queue.triggerQueue({ targetNodeIds: ['a', 'b'] });
  before.queue.close();
  const storage = createFakeStorage();
  const [[key, text]] = [...before.storage.texts] as [[string, string]];
  storage.texts.set(key, JSON.stringify({ ...JSON.parse(text), ...damage }));
  // The draft of the canvas still knows the node as queued.
  const { states, node } = await openWindow(before.canvas.getState().nodes, {
    provider: createFakeProvider(),
    storage,
  });
  expect(states()).toEqual([]);
  expect(node('b').status).toBe('idle');
});
