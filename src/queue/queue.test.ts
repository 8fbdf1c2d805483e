/*
 * Drives the generation queue through a window opened with a fake provider and fake storage, and
 * checks what the jobs, the nodes and the provider show afterwards. A test requests nodes, ends an
 * order by its job id, and reads the states again; nothing finishes until the test says so. A job
 * id is the run id and the node id joined by a colon, so a test can name an order without looking
 * it up. Deletion, undo and reopening run against the same canvas or storage, because the queue
 * must agree with both.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { makeNode } from '../../tests/kit/make-node.ts';
import { combineNodes, splitNode } from '../document/changes/stack-changes.ts';
import { blockGeneration } from './generation-gate.ts';
import { isExecuting } from './queue-job.ts';
import { describeWait } from './queue-waits.ts';
import { asSaved, createFakeProvider, createFakeStorage, openWindow, settled } from './testing.ts';

// The mocked call returns undefined and prints nothing, so debug output stays out of the test
// report.
beforeEach(() => {
  vi.spyOn(console, 'debug').mockReturnValue();
});

/**
 * The prompt defaults to the id, so a list of prompts at the provider reads like a list of nodes.
 * The fields are spread last and can replace it, as with an empty prompt.
 */
const image = (id: string, fields: Partial<WorkflowNode> = {}) =>
  makeNode(id, 'Image', { prompt: id, ...fields });
/**
 * A node that already has a picture. Its fixed address lets a test tell the old result from a new
 * one, whose address contains the job id.
 */
const made = { status: 'success', resultUrl: '/old.png' } as const;
/**
 * Matches just the start of the message, so the rest of its wording can change without breaking
 * the tests that use it.
 */
const OUTDATED = expect.stringMatching(/^Queue input changed after this job was planned/);

// The two kinds have separate limits: of 7 images and 4 videos, 5 and 3 start, which makes 8. The
// sixth image, i5, waits although it was requested before the videos.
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
  // An order that throws must free its place just as a successful one does; otherwise i6 would
  // wait forever.
  await provider.finish(second!, 'thrown');
  expect(node('i6').status).toBe('loading');
  expect(node('i1')).toMatchObject({ status: 'error', errorMessage: 'The connection broke' });
  // The list is read again in each round, because an ending job lets another start. A copy taken
  // before the loop would miss the fourth video, which is still waiting here.
  while (provider.underWay()[0]) await provider.finish(provider.underWay()[0]!);
  expect(isExecuting(queue.store.getState())).toBe(false);
});

test('each of several nodes is ordered and listed with the words that it had, whatever is typed next', async () => {
  // With setTimeout, the work that the queue puts off until after drawing runs once the current
  // code has finished. Both prompts are therefore changed between the request and the orders.
  const { queue, provider, canvas } = await openWindow([image('a'), image('b')], {
    afterDrawing: setTimeout,
  });
  queue.triggerQueue({ targetNodeIds: ['a', 'b'] });
  for (const id of ['a', 'b'])
    canvas.changeWithoutUndo({ kind: 'patch', id, patch: { prompt: 'later' } });
  // The orders go out after a timer, so the test has to poll for them instead of reading them at
  // once.
  await expect.poll(() => [...provider.prompts.values()]).toEqual(['a', 'b']);
  expect(queue.store.getState().jobs.map(({ record }) => record?.prompt)).toEqual(['a', 'b']);
});

test('what waits is made from the text and the picture that it had, whatever the inputs show by then', async () => {
  // The last node has no words of its own, so what it is made from comes entirely from its three
  // inputs.
  const { queue, provider, canvas } = await openWindow([
    makeNode('text', 'Text', { prompt: 'A fox' }),
    image('picture', { ...made, resultUrls: ['/old.png', '/other.png'], carouselIndex: 0 }),
    image('first'),
    image('last', { prompt: '', parentIds: ['text', 'picture', 'first'] }),
  ]);
  const { runId } = queue.triggerQueue({ targetNodeIds: ['first', 'last'] });
  // Both edits happen while the last node waits for the first. Index 1 would select /other.png, so
  // taking either input too late would show up below.
  canvas.edit([
    { kind: 'patch', id: 'text', patch: { prompt: 'A fox and an eleph' } },
    { kind: 'patch', id: 'picture', patch: { carouselIndex: 1 } },
  ]);
  await provider.finish(`${runId}:first`);
  // The text and the old picture are those of the moment of the request. The third input did not
  // exist then and can only be filled in once the first node is made.
  expect(provider.inputs.get('last')).toEqual(['A fox', '/old.png', `/${runId}:first.png`]);
  // The title also comes from the earlier text: “A fox” loses its article and gets a capital,
  // which gives “Fox”.
  expect(queue.store.getState().jobs.at(-1)?.record?.title).toBe('Fox');
});

/**
 * Three nodes in a row, a to b to c, and one that depends on nothing. Tests use the last one to
 * show that a failure or cancellation stays within its branch.
 */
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
  // The failure travels down the row: c is blocked although its direct input b was never tried.
  // The independent node keeps running.
  expect(states()).toEqual(['a failed', 'other running', 'b blocked', 'c blocked']);
  expect(node('a').errorMessage).toBe('No credit');
  expect(node('c').errorMessage).toBe('Blocked: an upstream node in this queue run failed.');
});

// With this policy a failure does not block what depends on it. The waiting jobs stay queued, and
// a success from a different run can still set them free.
test('independent jobs wait for a failed node until it is made after all, or they are cancelled', async () => {
  const { queue, provider, states } = await openWindow(chain);
  const { runId } = queue.triggerQueue({ ...all, failurePolicy: 'continue_independent' });
  await provider.finish(`${runId}:a`, 'error');
  expect(states()).toEqual(['a failed', 'other running', 'b queued', 'c queued']);
  const again = queue.triggerQueue({ targetNodeId: 'a' });
  await provider.finish(`${again.runId}:a`);
  expect(states()).toContain('b running');
  queue.cancelQueue();
  // Cancelling changes the jobs that are unfinished. Both attempts at a stay in the list, the
  // failed one and the later one that succeeded.
  expect(states()).toEqual(['a failed', 'other cancelled', 'b cancelled', 'c cancelled', 'a done']);
});

// Just b is requested, so nothing makes its input a. It starts if a can already supply something:
// a picture, even one older than a failure, a picture passed through from its own input, or the
// words of a style. In the loop, a and b are each other's input, and b must stay queued instead of
// starting or searching without end.
test.each<{ what: string; parent: Partial<WorkflowNode>; starts: boolean }>([
  { what: 'has nothing', parent: { prompt: 'a' }, starts: false },
  { what: 'failed, and has an older picture', parent: { ...made, status: 'error' }, starts: true },
  { what: 'is empty and passes a picture on', parent: { parentIds: ['made'] }, starts: true },
  { what: 'has a task of its own', parent: { prompt: 'a', parentIds: ['made'] }, starts: false },
  { what: 'is a style in words', parent: { type: 'Style', prompt: 'a' }, starts: true },
  { what: 'is a style being made', parent: { type: 'Style', status: 'loading' }, starts: false },
  { what: 'is empty in a loop', parent: { parentIds: ['b'] }, starts: false },
])('a node whose input $what: starts is $starts', async ({ parent, starts }) => {
  // The input is built without the image helper, which would give it a prompt. A node with a task
  // of its own does not pass its parent's picture on.
  const { queue, node } = await openWindow([
    image('made', made),
    makeNode('a', 'Image', parent),
    image('b', { parentIds: ['a'] }),
  ]);
  queue.triggerQueue({ targetNodeId: 'b' });
  expect(node('b').status).toBe(starts ? 'loading' : 'queued');
});

// The second case puts an empty node between the two, so the queue has to look through it to find
// that the picture is being made again.
test.each([
  ['of its input', 'a'],
  ['that its input passes on', 'empty'],
])('who waits for a new picture %s does not take the old one', async (_, parentId) => {
  const { queue, provider, node } = await openWindow([
    image('a', made),
    makeNode('empty', 'Image', { parentIds: ['a'] }),
    image('child', { parentIds: [parentId] }),
  ]);
  // A separate run for each press, so the child has to follow a job that belongs to a different
  // run than its own.
  const press = (id: string) => queue.triggerQueue({ targetNodeId: id }).runId;
  // The second round starts from what the first one left: a has failed but still has its old
  // picture. The child must wait for the new attempt all the same.
  for (const outcome of ['error', 'thrown'] as const) {
    const runId = press('a');
    press('child');
    await provider.finish(`${runId}:a`, outcome);
    // The message names “A” even when the direct input is the empty node, because a is the one
    // that failed.
    expect(node('child')).toMatchObject({
      status: 'error',
      errorMessage: 'This needs “A”, which failed.',
      generationErrorDetails: { action: 'Try again makes that one first.' },
    });
  }
  press('a');
  press('child');
  // Cancelling the input takes the waiting child along and returns it to rest, without an error.
  // Otherwise it could start with the old picture.
  queue.cancelQueueNode('a');
  expect(node('child').status).toBe('idle');
  expect([...provider.jobs.values()].map(({ nodeId }) => nodeId)).not.toContain('child');

  // Queued again after the cancellation, the child uses the existing result of its input.
  press('child');
  expect(node('child').status).toBe('loading');
});

// A request for c climbs through its failed inputs, so a and b are made again too. Starting b
// straight away would use the picture from before the failure.
test('another try makes again what failed meanwhile, though there is an older picture', async () => {
  const { queue, provider, node } = await openWindow([image('a', made), ...chain.slice(1)]);
  const first = queue.triggerQueue({ targetNodeId: 'a' });
  queue.triggerQueue({ targetNodeIds: ['b', 'c'] });
  await provider.finish(`${first.runId}:a`, 'error');
  expect(node('c').status).toBe('error');
  queue.requestNodes(['c']);
  expect([node('a').status, node('b').status]).toEqual(['loading', 'queued']);
  // One job is under way in each round, since every node here needs the one before it, so the
  // first entry is the node in question.
  for (const id of ['a', 'b', 'c']) {
    expect(node(id).status).toBe('loading');
    await provider.finish(provider.underWay()[0]!);
  }
  expect(node('c').status).toBe('success');
});

/**
 * Works the wait out from the current jobs and nodes, so its answer changes with both. It gives
 * undefined for a node that is not waiting.
 */
const waitOf = ({ queue, canvas }: Awaited<ReturnType<typeof openWindow>>, id: string) =>
  describeWait(id, queue.store.getState().jobs, canvas.getNodeIndex());

test('a node names the input that it waits for, and brings that on', async () => {
  const open = await openWindow([...chain, makeNode('v', 'Video', { parentIds: ['b'] })]);
  const { queue, provider, node } = open;
  queue.triggerQueue({ targetNodeId: 'b' });
  // Nobody has requested a, so the wait offers to start it. A start node is given only while a
  // press would help.
  expect(waitOf(open, 'b')).toEqual({
    reason: 'Waits for “A”, which has no picture yet',
    startNodeId: 'a',
    startLabel: 'Generate “A”',
  });
  queue.triggerQueue({ targetNodeId: 'a', autoStart: false });
  expect(waitOf(open, 'a')).toMatchObject({ reason: 'Generate starts it', startNodeId: 'a' });
  expect(waitOf(open, 'b')?.reason).toBe('Waits for “A”, which Generate starts');
  const { runId } = queue.triggerQueue({ targetNodeId: 'a' });
  // The exact comparison matters: once a is being made, the start node and its label must be gone.
  expect(waitOf(open, 'b')).toEqual({ reason: 'Waits for “A”' });
  await provider.finish(`${runId}:a`);
  expect(node('b').status).toBe('loading');
  expect(waitOf(open, 'b')).toBeUndefined();
});

test('nobody waits for a failed input that nobody makes again; another try makes both', async () => {
  const { queue, provider, states, node } = await openWindow([
    image('a', { status: 'error', errorMessage: 'No credit' }),
    ...chain.slice(1, 2),
  ]);
  // The input has failed, has no picture and is in no queue, so b fails at once instead of waiting
  // for something that will not come.
  queue.triggerQueue({ targetNodeId: 'b' });
  expect(node('b')).toMatchObject({
    status: 'error',
    errorMessage: 'This needs “A”, which failed.',
    // The details are saved with the project, so the card shows the error after a restart too.
    generationErrorDetails: { message: 'This needs “A”, which failed.' },
  });
  // Held jobs and new ones need separate requests.
  queue.triggerQueue({ targetNodeId: 'a', autoStart: false });
  queue.requestNodes(['b']);
  // The request for b also sets the held job of its input free. The earlier failure of b stays
  // listed, and the new attempt is a job of its own.
  expect(states()).toEqual(['b failed', 'a running', 'b queued']);
  await provider.finish(provider.underWay()[0]!);
  expect(node('b').status).toBe('loading');
});

// The failed input of b is added to the request, but the untried input of c is not: c just waits
// for it. Despite its id, that node has a prompt, so it passes nothing on.
test('what failed is made first, also for a node that was not tried before', async () => {
  const { queue, states } = await openWindow([
    image('a', { status: 'error', errorMessage: 'No credit' }),
    image('b', { parentIds: ['a'] }),
    image('c', { parentIds: ['empty'] }),
    image('empty'),
  ]);
  queue.requestNodes(['b', 'c']);
  expect(states()).toEqual(['a running', 'c queued', 'b queued']);
});

test('another try leaves out a failed input that was unplugged meanwhile', async () => {
  const { canvas, queue, provider, node } = await openWindow([...chain, image('new', made)]);
  const { runId } = queue.triggerQueue({ targetNodeIds: ['a', 'b'] });
  await provider.finish(`${runId}:a`, 'error');
  // Another try follows the inputs that b has now. It no longer needs a, which therefore keeps its
  // error, and the new input already has a picture.
  canvas.edit({ kind: 'patch', id: 'b', patch: { parentIds: ['new'] } });
  queue.requestNodes(['b']);
  expect([node('a').status, node('b').status]).toEqual(['error', 'loading']);
});

// One change for queueing and one for cancelling, whatever the number of nodes. Patching 1000
// nodes one by one would notify the subscribers 1000 times for each request.
test('however many nodes are queued or cancelled at once, the canvas changes once', async () => {
  const many = Array.from({ length: 1000 }, (_, index) => image(`${index}`));
  const { canvas, queue } = await openWindow(many);
  let changes = 0;
  canvas.subscribe(() => {
    changes += 1;
  });
  // Held jobs do not start, so no change from a starting job is mixed into the count.
  queue.triggerQueue({ targetNodeIds: many.map(({ id }) => id), autoStart: false });
  queue.cancelQueue();
  expect(changes).toBe(2);
});

// An edit to a waiting node makes its plan outdated, and c fails with b because it needs it. The
// same edit to x is accepted, since new words were expected there.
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
  // The improvement ends with a changed prompt, so x stays in the queue and goes on waiting for a.
  improve('x', false);
  expect(node('x').status).toBe('queued');
});

test('what waits for better words is not ordered with the old ones when the improvement fails', async () => {
  const { queue, provider, node, improve } = await openWindow([image('a')]);
  improve('a', true);
  queue.triggerQueue({ targetNodeIds: ['a'] });
  // The improvement ends and the prompt is still the old one, which counts as a failure. The job
  // is ended before anything reaches the provider.
  improve('a', false);
  expect(node('a')).toMatchObject({ status: 'error', errorMessage: expect.any(String) });
  expect(provider.jobs.size).toBe(0);

  // A new request takes the prompt as it stands, so a failed improvement does not keep the node
  // from being made.
  queue.triggerQueue({ targetNodeIds: ['a'] });
  expect(provider.prompts.get('a')).toBe(node('a').prompt);
});

test('a waiting clip whose length is changed is taken out, as its card says', async () => {
  const clip = makeNode('clip', 'Video', { prompt: 'clip', parentIds: ['a'], videoDuration: 4 });
  const { canvas, queue, provider, node } = await openWindow([image('a'), clip]);
  const { runId } = queue.triggerQueue({ targetNodeIds: ['a', 'clip'] });
  // Settings count as much as the prompt. The clip was planned with 4, so when a is done it must
  // not be ordered with either value.
  canvas.edit({ kind: 'patch', id: 'clip', patch: { videoDuration: 15 } });
  await provider.finish(`${runId}:a`);
  expect(node('clip')).toMatchObject({ status: 'error', errorMessage: OUTDATED });
  expect(provider.jobs.size).toBe(1);
});

// A held job is queued but does not count as executing. Its plan is not fixed yet, so the edit to
// a leaves it valid, unlike an edit to a node in a started run.
test('held jobs wait for a request that sets them free, and are made as they are by then', async () => {
  const { canvas, queue, states } = await openWindow(chain);
  queue.triggerQueue({ targetNodeIds: ['a', 'b'], autoStart: false });
  expect(isExecuting(queue.store.getState())).toBe(false);
  expect(states()).toEqual(['a queued', 'b queued']);
  queue.triggerQueue({ targetNodeId: 'c', autoStart: false });
  canvas.edit({ kind: 'patch', id: 'a', patch: { prompt: 'new' } });
  // One request frees the three held jobs, which came from two runs, and adds a job for the node
  // that had none.
  queue.requestNodes(['a', 'b', 'c', 'other']);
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
  // The cancelled order ends while a newer one runs for the same node. The run id in the job id
  // keeps them apart, so the node stays loading and keeps its old picture.
  await provider.finish(`${runId}:a`);
  expect(node('a')).toMatchObject({ status: 'loading', resultUrl: '/old.png' });
  await provider.finish(`${again.runId}:a`);
  expect(states().at(-1)).toBe('a done');
});

// Undo returns the running job under its old id, so the order can still deliver and no second one
// is sent. The jobs that were blocked by the deletion stay blocked.
test('a deleted node blocks what needs it, and undo brings it back with its order', async () => {
  const { canvas, queue, provider, states, node } = await openWindow(chain);
  const { runId } = queue.triggerQueue({ targetNodeIds: ['a', 'b', 'c'] });
  canvas.edit({ kind: 'remove', ids: ['a'] });
  expect(states()).toEqual(['b blocked', 'c blocked']);
  expect(canvas.undo()).toBe(true);
  expect(node('a').status).toBe('loading');
  expect(states()).toEqual(['a running', 'b blocked', 'c blocked']);
  await provider.finish(`${runId}:a`);
  expect(states()).toContain('a done');
  expect(provider.jobs.size).toBe(1);
});

test('a combined node keeps its history, also when the project opens again, and loses it when deleted', async () => {
  const { canvas, queue, provider, states, storage } = await openWindow([image('a'), image('b')]);
  queue.triggerQueue({ targetNodeIds: ['a', 'b'] });
  // Both orders are already under way, so one reading of the list is enough here.
  for (const jobId of provider.underWay()) await provider.finish(jobId);
  const { nodes } = canvas.getState();
  canvas.edit(combineNodes(['a', 'b'], nodes)!.changes);
  const combined = canvas.getState().nodes;
  expect(combined).toHaveLength(1);
  // The jobs keep the ids of the nodes that went into the stack. These ids are no longer nodes on
  // the canvas, but they must not be mistaken for deleted ones.
  expect(states()).toEqual(['a done', 'b done']);

  // Deleting the stack has to collect the jobs of the ids within it as well as its own; undo then
  // brings back both.
  canvas.edit({ kind: 'remove', ids: [combined[0]!.id] });
  expect(states()).toEqual([]);
  canvas.undo();
  expect(states()).toEqual(['a done', 'b done']);

  const later = await openWindow(asSaved(combined), { storage });
  expect(later.states()).toEqual(['a done', 'b done']);
  // Splitting makes the stack into nodes again, and the history must survive that too.
  later.canvas.edit(splitNode(combined[0]!.id, later.canvas.getDocument())!.changes);
  expect(later.states()).toEqual(['a done', 'b done']);
});

test('whatever is made for deleted nodes is given up, also what no job of the queue knows', async () => {
  // A node that is loading under a job id the queue has no record of. On deletion, the id on the
  // node itself is what tells the generator which order to give up.
  const restored = image('restored', { status: 'loading', generationJobId: 'earlier' });
  const { canvas, queue, provider } = await openWindow([...chain, restored]);
  const { runId } = queue.triggerQueue(all);
  canvas.edit({ kind: 'remove', ids: ['a', 'b', 'c', 'restored'] });
  // The waiting nodes b and c had no order yet, so nothing is given up for them.
  expect(provider.abandoned).toEqual([`${runId}:a`, 'earlier']);
});

test('nodes that were deleted while they waited wait again after undo, and are made in turn', async () => {
  const { canvas, queue, provider, states, node } = await openWindow(chain);
  queue.triggerQueue({ targetNodeIds: ['a', 'b', 'c'] });
  // Held on purpose: it must come back from the deletion still held, while the row beside it
  // carries on.
  queue.triggerQueue({ targetNodeId: 'other', autoStart: false });
  canvas.edit({ kind: 'remove', ids: ['a', 'b', 'c', 'other'] });
  expect(states()).toEqual([]);
  canvas.undo();
  expect(states()).toEqual(['a running', 'b queued', 'c queued', 'other queued']);
  for (const id of ['a', 'b', 'c']) {
    expect(node(id).status).toBe('loading');
    await provider.finish(provider.underWay()[0]!);
  }
  expect(node('c').status).toBe('success');
  expect(node('other').status).toBe('queued');
});

test.each(['cancelQueue', 'cancelQueueRun'] as const)(
  'undo does not start what was deleted while it waited, once %s has ended it',
  async (cancel) => {
    const { canvas, queue, states, node } = await openWindow(chain);
    const { runId } = queue.triggerQueue({ targetNodeIds: ['a', 'b'] });
    // b is deleted while it waits for a, so its job has left the list and the cancellation cannot
    // reach it there. The remembered node has to be put at rest separately.
    canvas.edit({ kind: 'remove', ids: ['b'] });
    queue[cancel](runId!);
    canvas.undo();
    expect(node('b').status).toBe('idle');
    expect(states()).toEqual(['a cancelled', 'b cancelled']);
  },
);

test('undo does not order what was deleted while it waited, long after the queue has ended', async () => {
  const { canvas, queue, provider, states, node } = await openWindow(chain);
  const { runId } = queue.triggerQueue({ targetNodeIds: ['a', 'b'] });
  canvas.edit({ kind: 'remove', ids: ['b'] });
  await provider.finish(`${runId}:a`);
  // Ten minutes is 600,000 milliseconds, past the limit of 60,000. Time alone is not enough: the
  // queue must also have stopped executing, which is why a is finished first.
  const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 10 * 60_000);
  canvas.undo();
  clock.mockRestore();
  expect(node('b').status).toBe('idle');
  expect(states()).toEqual(['a done', 'b cancelled']);
});

// The outcome of a arrives while b is out of the queue. Undo comes within the time limit, so b
// must then act on that outcome, and not wait for news that has already passed.
test('what was made or failed while the waiting node was deleted counts once it is back', async () => {
  for (const outcome of ['success', 'error'] as const) {
    const { canvas, queue, provider, node } = await openWindow(chain);
    const { runId } = queue.triggerQueue({ targetNodeIds: ['a', 'b'] });
    canvas.edit({ kind: 'remove', ids: ['b'] });
    await provider.finish(`${runId}:a`, outcome);
    canvas.undo();
    expect(node('b').status).toBe(outcome === 'success' ? 'loading' : 'error');
  }
});

test('each run keeps its own words, result and reason, whatever its node says and does later', async () => {
  const nodes = [image('a', { prompt: 'a boat', imageModel: 'gpt-image-2' })];
  const before = await openWindow(nodes, { asksFirst: true });
  const { canvas, queue, provider } = before;
  const change = (prompt: string) => canvas.edit({ kind: 'patch', id: 'a', patch: { prompt } });
  const run = async (outcome: 'success' | 'error') => {
    queue.requestNodes(['a']);
    // Typed after the request but before the order is settled, so a record that read the node
    // later would carry these words.
    change('typed meanwhile');
    await settled();
    await provider.finish(provider.underWay()[0]!, outcome);
  };
  await run('error');
  change('a whale');
  await run('success');
  // Placed between the second and third run, so the mark covers the two jobs that have finished by
  // then.
  queue.markRead();
  change('never made');
  await run('error');
  const expected = [
    { title: 'Boat', model: 'GPT Image 2', reason: 'No credit', isRead: true },
    { title: 'Whale', resultUrl: expect.stringContaining('.png'), isRead: true },
    { title: 'Never made', reason: 'No credit' },
  ];
  const told = ({ jobs }: typeof before) =>
    jobs().map(({ record, isRead }) => ({ ...record, isRead }));
  expect(told(before)).toMatchObject(expected);

  canvas.edit({ kind: 'remove', ids: ['a'] });
  expect(before.jobs()).toEqual([]);
  canvas.undo();
  expect(told(before)).toMatchObject(expected);
  // Closing saves the queue, and the next window reads it from the same storage. The records must
  // come from there, because the node holds just its latest words and result.
  queue.close();
  const after = await openWindow(asSaved(canvas.getState().nodes), {
    provider,
    storage: before.storage,
  });
  expect(told(after)).toMatchObject(expected);
});

test('after a restart a running job goes on under its id, and a queued one waits for its turn', async () => {
  const nodes = [...chain.slice(0, 2), image('old', made), image('quick')];
  const before = await openWindow(nodes);
  const { runId } = before.queue.triggerQueue({ targetNodeIds: ['a', 'b', 'old', 'quick'] });
  await before.provider.finish(`${runId}:quick`);
  // The last change of the queue was not saved.
  const [key, text] = [...before.storage.texts][0]!;
  // Replacing with a plain string changes the first match alone, and quick is the one job that is
  // done at this point.
  before.storage.texts.set(key, text.replace('"status":"done"', '"status":"running"'));
  before.queue.close();

  const { provider, storage } = before;
  const saved = asSaved(before.canvas.getState().nodes).map((node) =>
    node.id === 'b' ? { ...node, imageVariations: [{ status: 'failed' as const }] } : node,
  );
  const after = await openWindow(saved, { provider, storage });
  // The saved text says that quick is still running, yet it comes back as done because its result
  // has already arrived.
  expect(after.states()).toEqual(['a running', 'old running', 'quick done', 'b queued']);
  expect(after.node('b').imageVariations).toBeUndefined();
  expect(after.node('old')).toMatchObject({ status: 'loading', resultUrl: '/old.png' });
  await provider.finish(`${runId}:a`);
  await provider.finish(`${runId}:old`);
  // b starts after the restart but keeps the id from its original run. Four orders for four nodes
  // show that nothing was sent twice.
  await provider.finish(`${runId}:b`);
  expect(isExecuting(after.queue.store.getState())).toBe(false);
  expect(provider.jobs.size).toBe(4);
});

test('what another computer has made meanwhile is not ordered again', async () => {
  const before = await openWindow(chain);
  before.queue.triggerQueue({ targetNodeIds: ['a', 'b'] });
  before.queue.close();
  const ordered = before.provider.jobs.size;
  // One second ahead, so the result from elsewhere is newer than the jobs in the saved queue.
  const generationSettledAt = Date.now() + 1000;
  const synced = asSaved(before.canvas.getState().nodes).map((node) => ({
    ...node,
    status: 'success' as const,
    resultUrl: '/made-there.png',
    generationSettledAt,
  }));
  const after = await openWindow(synced, { provider: before.provider, storage: before.storage });
  await settled();
  expect(after.states()).toEqual(['a done', 'b done']);
  // Just a had been ordered before closing. Neither its running job nor the queued b may lead to
  // another order.
  expect(before.provider.jobs.size).toBe(ordered);
});

test('the queue still knows after a restart which orders were sent', async () => {
  const before = await openWindow(chain);
  const { runId } = before.queue.triggerQueue({ targetNodeIds: ['a', 'other'] });
  // Noted for one of two running jobs, to show that running and sent are kept apart and that the
  // difference is saved.
  before.queue.noteSent(`${runId}:a`);
  before.queue.close();
  const { provider, storage } = before;
  const { queue } = await openWindow(asSaved(before.canvas.getState().nodes), {
    provider,
    storage,
  });
  expect(['a', 'other'].map((id) => queue.wasSent(`${runId}:${id}`))).toEqual([true, false]);
});

test('each project keeps its own queue while another one is open', async () => {
  const { canvas, queue, provider, storage, states, open } = await openWindow(chain);
  queue.triggerQueue(all);
  const first = asSaved(canvas.getState().nodes);
  await open([image('z')], 'other');
  expect(states()).toEqual([]);
  queue.triggerQueue({ targetNodeId: 'z' });
  await open(first, 'w');
  // Coming back restores the jobs as they were left. The three orders are a, other and z, so
  // reopening the project did not order the first two again.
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
  // The damage replaces one field of a valid snapshot, so each case fails for that reason alone.
  // The project key stays the same, so the window does find the text.
  storage.texts.set(key, JSON.stringify({ ...JSON.parse(text), ...damage }));
  // In the draft of the canvas, the node is still queued.
  const { states, node } = await openWindow(before.canvas.getState().nodes, {
    provider: createFakeProvider(),
    storage,
  });
  expect(states()).toEqual([]);
  expect(node('b').status).toBe('idle');
});

test('a node that a lesson holds back is not made until it is let go', async () => {
  const { queue, provider, states, node } = await openWindow(chain);
  blockGeneration('a');
  const refused = { ok: false, enqueuedNodeIds: [], skippedNodeIds: ['a', 'b', 'c', 'other'] };
  // One blocked node refuses the whole request: the other three are skipped with it, and no job is
  // created.
  expect(queue.triggerQueue(all)).toMatchObject({
    ...refused,
    error: 'Generation is blocked for this tutorial step',
  });
  expect(queue.requestNodes(['a'])).toBe(false);
  expect([states(), provider.underWay(), node('a').status]).toEqual([[], [], 'idle']);
  expect(queue.requestNodes(['other'])).toBe(true);
  // The gate is shared state outside the queue, so it stays closed until it is reset. Releasing it
  // does not start anything; the node has to be requested again.
  blockGeneration(undefined);
  expect(queue.requestNodes(['a'])).toBe(true);
});
