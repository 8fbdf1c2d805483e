/*
 * Runs the agent's tool calls against a canvas, a queue and a provider made by `openWithAgent`,
 * and checks both the answer and what became of the canvas. Many tests play two parties: `call`
 * acts for the agent, while direct edits of the canvas and `write` act for the person. A crash is
 * played by opening a second session with the nodes of the first, and sometimes its provider and
 * storage. Answers are mostly matched in part, so a test names just the fields it is about.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { makeNode } from '../../tests/kit/make-node.ts';
import { mendNodeAtRest } from '../document/mend-nodes.ts';
import { openWithAgent } from './testing.ts';

const position = { x: 0, y: 0 };
/**
 * `more` comes last, so it can replace the type as well as add fields.
 */
const entry = (clientRef: string, more: object = {}) => ({
  clientRef,
  type: 'Image',
  position,
  ...more,
});
const link = (source: object, target: object) => ({ connections: [{ source, target }] });

// Keeps debug output out of the test report.
beforeEach(() => {
  vi.spyOn(console, 'debug').mockReturnValue();
});

test('a node is known by its name in later calls, and in no other project', async () => {
  const { call, canvas, node, open } = await openWithAgent([makeNode('old')]);
  const made = await call('createNodes', { nodes: [entry('hero')] });
  const hero = made.createdNodeIds?.hero ?? '';
  expect(made).toMatchObject({
    ok: true,
    toolCallId: 'call-1',
    toolName: 'createNodes',
    queuedNodeIds: [],
    appliedNodeControls: [{ nodeId: hero, type: 'Image', imageModel: 'rich', resolution: '2K' }],
  });
  // `toBe` asks for the store's own array, so the answer shows the canvas as it is after the call
  // and not a copy from before.
  expect(made.nodes).toBe(canvas.getState().nodes);
  expect(canvas.getState().selectedNodeIds).toEqual([hero]);

  expect(await call('connectNodes', link({ clientRef: 'hero' }, { nodeId: 'old' }))).toMatchObject({
    ok: true,
  });
  expect(node('old').parentIds).toEqual([hero]);

  // The other project has a node `old` too, so the target could be found. The call must fail on
  // the name `hero` alone.
  await open([makeNode('old')], 'other');
  const lost = await call('connectNodes', link({ clientRef: 'hero' }, { nodeId: 'old' }));
  expect(lost).toMatchObject({
    ok: false,
    error: 'connectNodes source or target was not found',
    suggestions: { source: { clientRef: 'hero' } },
  });
  expect(lost).not.toHaveProperty('errorCode');
});

test('a call changes nothing once another project is open, nor when its own was opened anew', async () => {
  const { call, canvas, here, open } = await openWithAgent([makeNode('a')]);
  // Taken before anything else is opened, so it stands for the project the agent had in mind.
  const meant = here();
  // The second round opens `w` anew. A comparison of project ids alone would let that call
  // through, and the node `a` exists each time.
  for (const id of ['other', 'w']) {
    await open([makeNode('a')], id);
    const before = canvas.getDocument();
    const refused = await call('deleteNodes', { targets: [{ nodeId: 'a' }] }, meant);
    expect(refused).toMatchObject({ ok: false, error: expect.stringMatching(/no longer open/) });
    expect(canvas.getDocument()).toEqual(before);
  }
});

test('a call that comes again after a crash makes none of its nodes twice', async () => {
  const first = await openWithAgent([]);
  const nodes = [entry('b'), entry('c')];
  const { createdNodeIds = {} } = await first.call('createNodes', { nodes });
  // The person deletes one of the two nodes before the crash.
  first.canvas.edit({ kind: 'remove', ids: [createdNodeIds.b!] });

  // The new session gets the remaining nodes, yet has to answer with the same ids, including that
  // of the deleted node. The canvas shows that `b` wasn't brought back and `c` wasn't doubled.
  const second = await openWithAgent(first.canvas.getState().nodes);
  expect(await second.call('createNodes', { nodes })).toMatchObject({ ok: true, createdNodeIds });
  expect(second.canvas.getState().nodes.map(({ id }) => id)).toEqual([createdNodeIds.c]);
});

test('what was queued is not paid again when the call comes after its end', async () => {
  const first = await openWithAgent([makeNode('a', 'Image', { prompt: 'A' })]);
  const input = { nodeIds: ['a'], mode: 'targets_only' };
  // The same nodes are first queued to wait and then started. Both answers name one run, so the
  // start takes over the waiting job.
  const held = await first.call('queueNodes', { ...input, autoStart: false });
  const started = await first.call('queueNodes', input);
  expect(started.queueRunId).toBe(held.queueRunId);
  const { provider, storage } = first;
  // The job has to end before the first session closes, or the second would find it unfinished and
  // there would be nothing to pay twice.
  await provider.finish(provider.underWay()[0]!);
  first.queue.close();

  const second = await openWithAgent(first.canvas.getState().nodes, { provider, storage });
  // Both forms of the call are repeated, since either may have been the last one before the end.
  for (const wanted of [{ ...input, autoStart: false }, input]) {
    expect(await second.call('queueNodes', wanted)).toMatchObject({
      ok: true,
      queuedNodeIds: ['a'],
      queueRunId: held.queueRunId,
    });
  }
  // The provider is shared by both sessions, so a second order would show here as a second job.
  expect(provider.jobs.size).toBe(1);
  expect(second.jobs()).toHaveLength(1);
});

test('what the person has written since an agent read it is left, and told to the agent', async () => {
  const { call, canvas, node, tools } = await openWithAgent([makeNode('a', 'Text')]);
  const write = (prompt: string) => canvas.edit({ kind: 'patch', id: 'a', patch: { prompt } });
  const reword = (prompt: string) =>
    call('updateNodes', {
      updates: [{ target: { nodeId: 'a' }, patch: { prompt, title: 'Sea' } }],
    });
  write('Mist');
  // Marks `Mist` as what the agent knows. The words written after this line are news to it.
  tools.noteReadNodes(['a']);
  write('Mist over the sea');
  // The call is not refused: the prompt is skipped with a warning that quotes the person's words,
  // while the title is still applied.
  expect(await reword('Thick mist')).toMatchObject({
    ok: true,
    warnings: [{ message: expect.stringContaining('"Mist over the sea"') }],
  });
  expect(node('a')).toMatchObject({ title: 'Sea', prompt: 'Mist over the sea' });
  // The warning has told the agent the present words, so it may now replace them. The next change
  // passes too, because the words it replaces are the agent's own.
  expect((await reword('Thick mist over the sea')).warnings ?? []).toEqual([]);
  expect((await reword('Thick mist over the bay')).warnings ?? []).toEqual([]);
  // A new change by the person protects the prompt again, even after the agent's own edits.
  write('Sun over the bay');
  await reword('No mist');
  expect(node('a').prompt).toBe('Sun over the bay');
});

test('what the person has generated since an agent read it is ordered again only at a second word', async () => {
  const nodes = ['a', 'b'].map((id) => makeNode(id, 'Image', { prompt: id }));
  const { call, again, queue, provider, tools } = await openWithAgent(nodes, { hasTurns: false });
  tools.noteReadNodes(['a', 'b']);
  // The person orders `a` after the agent has read it, and it finishes before the agent's call.
  queue.requestNodes(['a']);
  await provider.finish(provider.underWay()[0]!);
  const both = { nodeIds: ['a', 'b'], mode: 'targets_only' };
  const answer = { queuedNodeIds: ['b'], skippedNodeIds: ['a'] };
  expect(await call('queueNodes', both)).toMatchObject(answer);
  // Repeating the same call is no second word: the answer stays the same and `a` is still skipped.
  expect(await again('queueNodes', both)).toMatchObject(answer);
  await provider.finish(provider.underWay()[0]!);
  expect(provider.jobs.size).toBe(2);
  // A new call after the agent was told about `a` is taken as meant, so both are queued.
  expect(await call('queueNodes', both)).toMatchObject({ queuedNodeIds: ['a', 'b'] });
});

test('a card on which the person is writing is deleted only with their consent', async () => {
  const { call, here, write, canvas } = await openWithAgent([makeNode('a'), makeNode('b')]);
  write('a');
  const targets = [{ nodeId: 'a' }, { nodeId: 'b' }];
  // One card being written on stops the whole deletion, so `b` stays as well, although it could be
  // deleted alone.
  expect(await call('deleteNodes', { targets })).toMatchObject({
    ok: false,
    error: expect.stringContaining('writing'),
  });
  expect(canvas.getState().nodes).toHaveLength(2);
  await call('deleteNodes', { targets: [{ nodeId: 'b' }] });
  expect(canvas.getState().nodes.map(({ id }) => id)).toEqual(['a']);
  // The record of what was asked is keyed by node id. An entry for `a` is what counts as consent
  // here.
  const asked = { a: {} } as never;
  expect(await call('deleteNodes', { targets: [targets[0]] }, { ...here(), asked })).toMatchObject({
    ok: true,
  });
});

test('what the person is still typing is not ordered, neither for its own node nor for others', async () => {
  const { call, write, provider } = await openWithAgent([
    makeNode('text', 'Text', { prompt: 'A fox in the sn' }),
    makeNode('a', 'Image', { parentIds: ['text'] }),
    makeNode('b', 'Image', { prompt: 'A boat' }),
  ]);
  const both = { nodeIds: ['a', 'b'], mode: 'targets_only' };
  // `write` says on which card the person is typing. Naming another card moves the typing there,
  // and no argument ends it.
  write('b');
  const refused = { ok: false, error: expect.stringContaining('typing'), skippedNodeIds: ['b'] };
  expect(await call('queueNodes', { nodeIds: ['b'] })).toMatchObject(refused);
  write('text');
  // `a` is held back because its parent `text` is unfinished, while `b` is free again. One blocked
  // node doesn't stop the others.
  const answer = { ok: true, queuedNodeIds: ['b'], skippedNodeIds: ['a'] };
  expect(await call('queueNodes', both)).toMatchObject(answer);
  write();
  // `b` was ordered before, so this time `a` alone is new, which makes two jobs in total.
  expect(await call('queueNodes', both)).toMatchObject({ queuedNodeIds: ['a'] });
  expect(provider.jobs.size).toBe(2);
});

test('an agent may order again what only shows another of its pictures since', async () => {
  const resultUrls = ['/library/1.png', '/library/2.png'];
  const made = { prompt: 'a', status: 'success', resultUrl: resultUrls[0], resultUrls } as const;
  const { call, canvas, tools } = await openWithAgent([makeNode('a', 'Image', made)]);
  tools.noteReadNodes(['a']);
  // The address is that of the second picture apart from its query, so nothing new was generated
  // although `resultUrl` has changed.
  const patch = { resultUrl: '/library/2.png?t=5', carouselIndex: 1 };
  canvas.edit({ kind: 'patch', id: 'a', patch });
  expect(await call('queueNodes', { nodeIds: ['a'], mode: 'targets_only' })).toMatchObject({
    queuedNodeIds: ['a'],
  });
});

test('one answer is one step, and what the person did since then comes off first', async () => {
  const { call, canvas, node } = await openWithAgent([makeNode('a'), makeNode('b')]);
  // The last argument is a key under which successive edits of one prompt can be joined into one
  // step.
  const write = (prompt: string) =>
    canvas.edit({ kind: 'patch', id: 'a', patch: { prompt } }, 'prompt:a');
  write('Mist');
  await call('createNodes', { nodes: [entry('c'), entry('d')] });
  await call('connectNodes', link({ nodeId: 'b' }, { clientRef: 'c' }));
  // This has the same key as the first edit but must not be joined to it, because the agent's step
  // lies between them.
  write('Mist over');
  canvas.undo();
  // The steps come off in reverse: first the person's later words with 4 nodes left, then both
  // agent calls together with 2 nodes left, then `Mist`.
  expect([node('a').prompt, canvas.getState().nodes.length]).toEqual(['Mist', 4]);
  canvas.undo();
  expect([node('a').prompt, canvas.getState().nodes.length]).toEqual(['Mist', 2]);
  canvas.undo();
  expect(node('a').prompt).toBe('');
});

test('an agent without turns takes a step with each call, and so does each answer', async () => {
  // Without turns, two calls of the same run are two steps. With turns it takes two different runs
  // to make two steps.
  for (const [hasTurns, runIds] of [
    [false, ['run', 'run']],
    [true, ['run', 'next']],
  ] as const) {
    const { call, canvas, here } = await openWithAgent([makeNode('a')], { hasTurns });
    for (const runId of runIds)
      await call('createNodes', { nodes: [entry(runId)] }, { ...here(), runId });
    canvas.undo();
    // Of three nodes one undo takes away the last, leaving the old one and the first that was
    // created.
    expect(canvas.getState().nodes).toHaveLength(2);
  }
});

test('a new node goes beside what it is connected to, but not once the person has moved it', async () => {
  const { call, canvas, node } = await openWithAgent([
    makeNode('a'),
    makeNode('b', 'Image', { y: 900 }),
  ]);
  const { createdNodeIds = {} } = await call('createNodes', { nodes: [entry('c'), entry('d')] });
  // Moving `c` makes its place the person's choice, while `d` stays where the agent's call put it.
  canvas.edit({ kind: 'move', ids: [createdNodeIds.c!], dx: 5000, dy: 5000 });
  const { x, y } = node(createdNodeIds.c!);
  const connections = ['c', 'd'].map((name) => ({
    source: { nodeId: 'a' },
    target: { clientRef: name },
  }));
  await call('connectNodes', { connections });
  expect(node(createdNodeIds.c!)).toMatchObject({ x, y, parentIds: ['a'] });
  // `d` is moved to the right of `a` and level with it. `c` gets the same connection but keeps the
  // place it was moved to.
  expect(node(createdNodeIds.d!)).toMatchObject({ x: 465, y: 0, parentIds: ['a'] });
  await call('connectNodes', link({ nodeId: 'b' }, { clientRef: 'd' }));
  // The second connection moves `d` again, to the height of `b` at 900 and not halfway between its
  // two parents.
  expect(node(createdNodeIds.d!)).toMatchObject({ x: 465, y: 900, parentIds: ['a', 'b'] });
});

test('a model stays that has yet to get its inputs, until the person changes the node', async () => {
  const { call, canvas, node } = await openWithAgent([makeNode('a')]);
  const { createdNodeIds = {} } = await call('createNodes', {
    nodes: [entry('clip', { type: 'Video', settings: { videoModel: 'sketch' } })],
  });
  const id = createdNodeIds.clip!;
  // The set leaves out `sketch`, so mending would have a reason to replace the model.
  const select = () => mendNodeAtRest(canvas, id, new Set(['kie-veo3']));
  select();
  expect(node(id).videoModel).toBe('sketch');
  // An edit by the person ends the protection, and the next mending picks the model from the set.
  canvas.edit({ kind: 'patch', id, patch: { prompt: 'Rain' } });
  select();
  expect(node(id).videoModel).toBe('kie-veo3');
});

test('the card on which the person is writing stays selected', async () => {
  const { call, canvas, write } = await openWithAgent([makeNode('a')]);
  canvas.select(['a']);
  write('boat');
  await call('createNodes', { nodes: [entry('b')] });
  expect(canvas.getState().selectedNodeIds).toEqual(['a']);
});

test('a conversation that is taken up again brings its names along', async () => {
  const { call, node, tools } = await openWithAgent([makeNode('a')]);
  // Names and ids come with stray spaces and have to be trimmed. A blank name or an empty id must
  // not get in the way of the good entry.
  tools.restoreClientRefs({ ' hero ': ' a ', ' ': 'a', gone: '' });
  const rename = { target: { clientRef: 'hero' }, patch: { title: 'The hero' } };
  expect(await call('updateNodes', { updates: [rename] })).toMatchObject({ ok: true });
  expect(node('a').title).toBe('The hero');
});

test('what is queued starts, unless it is to wait', async () => {
  const { call, jobs } = await openWithAgent(
    ['a', 'b', 'c'].map((id) => makeNode(id, 'Image', { prompt: id })),
    { hasTurns: false },
  );
  // The ids are given as one text with a comma, which is accepted like a list.
  const queued = await call('queueNodes', { nodeIds: 'a, b', mode: 'targets_only' });
  expect(queued).toMatchObject({
    ok: true,
    queuedNodeIds: ['a', 'b'],
    queueRunId: jobs()[0]?.runId,
  });
  // Both `targets` and `nodeIds` are given, and `c` from `targets` is the one queued. It waits,
  // because `autoStart` is false.
  const held = { targets: [{ nodeId: 'c' }], nodeIds: ['a'], autoStart: false };
  expect(await call('queueNodes', held)).toMatchObject({ queuedNodeIds: ['c'] });
  expect(jobs().map((job) => [job.nodeId, job.held])).toEqual([
    ['a', false],
    ['b', false],
    ['c', true],
  ]);
  // Nothing is left to queue, so the call fails and names both nodes as skipped instead of
  // ordering them twice.
  expect(await call('queueNodes', { nodeIds: ['a', 'b'] })).toMatchObject({
    ok: false,
    error: 'All requested nodes are already queued or generating',
    queuedNodeIds: [],
    skippedNodeIds: ['a', 'b'],
  });
});

test('a finished clip that is changed and queued in one go is made with its new words', async () => {
  const film = { status: 'success', resultUrl: 'rain.mp4', prompt: 'calm rain' } as const;
  const { call, node, jobs } = await openWithAgent([makeNode('clip', 'Video', film)]);
  const update = { target: { nodeId: 'clip' }, patch: { prompt: 'heavy rain' } };
  expect(await call('updateNodes', { updates: [update] })).toMatchObject({ ok: true });
  // The call names `clip`, but within the same run that means the copy that took the new words.
  await call('queueNodes', { nodeIds: ['clip'], mode: 'targets_only' });
  expect(jobs().map(({ nodeId }) => node(nodeId).prompt)).toEqual(['heavy rain']);
  // The finished clip keeps its words and its result, so the change hasn't cost the person
  // anything.
  expect(node('clip')).toMatchObject(film);
});

test('a run that is taken up again still means the copy that has its new words', async () => {
  const film = { status: 'success', resultUrl: 'rain.mp4', prompt: 'calm rain' } as const;
  const input = { updates: [{ target: { nodeId: 'clip' }, patch: { prompt: 'hail' } }] };
  const before = await openWithAgent([makeNode('clip', 'Video', film)]);
  const result = await before.call('updateNodes', input);

  const { call, node, jobs, tools } = await openWithAgent(before.canvas.getState().nodes);
  // The names alone aren't enough: the earlier call and its result are recalled for the run as
  // well, so that `clip` leads to the copy.
  tools.restoreClientRefs(result.createdNodeIds ?? {});
  tools.recallToolCall({ toolName: 'updateNodes', input }, 'run', result);
  await call('queueNodes', { nodeIds: ['clip'], mode: 'targets_only' });
  expect(jobs().map(({ nodeId }) => node(nodeId).prompt)).toEqual(['hail']);
});

test('a finished clip that is asked for another time is made itself, whatever copies it has', async () => {
  const film = { status: 'success', resultUrl: 'rain.mp4', prompt: 'calm rain' } as const;
  const { call, here, jobs } = await openWithAgent([makeNode('clip', 'Video', film)]);
  await call('updateNodes', {
    updates: [{ target: { nodeId: 'clip' }, patch: { prompt: 'hail' } }],
  });
  // Another run has no memory of the copy, so here `clip` means the original. Compare the test
  // above, where the run is the same.
  const later = { ...here(), runId: 'later' };
  await call('queueNodes', { nodeIds: ['clip'], mode: 'targets_only' }, later);
  expect(jobs().map(({ nodeId }) => nodeId)).toEqual(['clip']);
});

test('an imported photo is only generated after it was given a prompt of its own', async () => {
  const photo = makeNode('photo', 'Image', {
    prompt: 'Anna sideways',
    status: 'success',
    resultUrl: '/anna.png',
    model: 'Upload',
    isUploadedAsset: true,
  });
  const { call, canvas } = await openWithAgent([
    photo,
    makeNode('fox', 'Image', { prompt: 'fox' }),
  ]);
  // The photo has a prompt, but one that came with the import, so it is no request to generate.
  expect(await call('queueNodes', { nodeIds: ['photo'] })).toMatchObject({ ok: false });
  const both = await call('queueNodes', { nodeIds: ['photo', 'fox'] });
  // In company the photo is skipped and the rest goes ahead, whereas alone it makes the call fail.
  expect(both).toMatchObject({ ok: true, queuedNodeIds: ['fox'], skippedNodeIds: ['photo'] });
  expect(canvas.getNode('photo')?.status).toBe('success');
  const updates = [{ target: { nodeId: 'photo' }, patch: { prompt: 'At night' } }];
  await call('updateNodes', { updates });
  // The photo isn't changed by that, but replaced. The agent is told so once.
  expect(await call('queueNodes', { nodeIds: ['photo'] })).toMatchObject({
    ok: false,
    error: expect.stringContaining('connect it to a new node'),
  });
  expect(canvas.getNode('photo')?.status).toBe('success');
  // The same request after the warning is taken as deliberate and passes.
  expect(await call('queueNodes', { nodeIds: ['photo'] })).toMatchObject({ ok: true });
});

test('before anybody agrees, one sees all that a call would have made', async () => {
  const { tools } = await openWithAgent([
    makeNode('done', 'Image', { prompt: 'Sky', status: 'success', resultUrl: 'done.png' }),
    makeNode('frame', 'Image', { prompt: 'A boat', parentIds: ['done'] }),
    makeNode('clip', 'Video', { prompt: 'It floats', parentIds: ['frame'] }),
    makeNode('wordless', 'Image'),
  ]);
  // Looks up what a call would concern without carrying it out, so the canvas and the queue stay
  // as they are.
  const made = (nodeId: string, mode: string) =>
    tools
      .findConcernedNodes({ toolName: 'queueNodes', input: { nodeIds: [nodeId], mode } })
      .nodes.map(({ id }) => id);
  // `done` has its result already and is left out. The parent comes before the child that needs
  // it.
  expect(made('clip', 'dependency_graph')).toEqual(['frame', 'clip']);
  expect(made('frame', 'targets_only')).toEqual(['frame']);
  expect(made('wordless', 'targets_only')).toEqual([]);
  // The clip's input was never generated, so it is generated too.
  expect(made('clip', 'targets_only')).toEqual(['frame', 'clip']);
});

test('an answer concerns only what is left of the question, and generates nothing twice', async () => {
  const { canvas, tools, here, again } = await openWithAgent(
    ['gone', 'made', 'failed', 'left'].map((id) => makeNode(id, 'Image', { prompt: id })),
  );
  const input = { nodeIds: ['gone', 'made', 'failed', 'left'] };
  const question = { toolCallId: 'q', toolName: 'queueNodes', input };
  // Keeps what the nodes were like when the question was put, so the later answer can be compared
  // with it.
  const asked = tools.reviewCall(question, 'run').asked;
  canvas.edit({ kind: 'remove', ids: ['gone'] });
  // Both outcomes get the same address and time, so the status is what tells a success from a
  // failure.
  const settle = (id: string, status: 'success' | 'error') =>
    canvas.changeWithoutUndo({
      kind: 'patch',
      id,
      patch: { status, generationSettledAt: 5, resultUrl: 'a' },
    });
  settle('made', 'success');
  settle('failed', 'error');
  const left = () => tools.findConcernedNodes(question, 'run', asked);
  // `gone` no longer exists and `made` has its picture by now. `failed` still counts, because its
  // attempt gave no success.
  expect(left().nodes.map(({ id }) => id)).toEqual(['failed', 'left']);
  const answered = await again('queueNodes', input, { ...here(), asked });
  expect(answered).toMatchObject({ ok: true, queuedNodeIds: ['failed', 'left'] });

  const deletion = { targets: [{ nodeId: 'made' }] };
  const removal = { toolCallId: 'd', toolName: 'deleteNodes', input: deletion };
  const then = tools.reviewCall(removal, 'run').asked;
  canvas.edit({ kind: 'remove', ids: ['made'] });
  // The node was deleted while the question was open, so the wish is fulfilled and the answer is a
  // success. Without the record of the question, as below, the same call fails on an unknown node.
  const done = await again('deleteNodes', deletion, { ...here(), asked: then });
  expect(done).toMatchObject({ ok: true, summary: expect.stringContaining('already') });
  expect(await again('deleteNodes', deletion)).toMatchObject({ ok: false });
});

test('pictures are read where there are some', async () => {
  const picture = (url: string) => ({ status: 'success', resultUrl: url }) as const;
  const { call } = await openWithAgent([
    makeNode('a', 'Image', { title: 'A', ...picture('/library/images/a.png') }),
    makeNode('far', 'Image', picture('https://example.com/a.png')),
    makeNode('clip', 'Video', picture('/library/videos/a.mp4')),
    makeNode('moment', 'Image', {
      parentIds: ['clip'],
      selectedVideoFrameTime: 2,
      selectedVideoFrameSourceNodeId: 'clip',
      selectedVideoFrameUrl: '/library/images/moment.png',
    }),
  ]);
  const read = (...nodeIds: string[]) => call('readImageNodes', { nodeIds });
  expect(await read('a', 'far')).toMatchObject({
    ok: true,
    images: [
      {
        nodeId: 'a',
        nodeTitle: 'A',
        status: 'success',
        hasImage: true,
        imageUrl: '/library/images/a.png',
      },
      { nodeId: 'far', status: 'success', hasImage: true },
    ],
  });
  // The picture of the chosen frame is read in place of a result.
  expect(await read('moment')).toMatchObject({
    images: [{ hasImage: true, imageUrl: '/library/images/moment.png' }],
  });
  // One unreadable node makes the call fail, and the error names the first such node. Each node
  // still gets its entry in the order asked, and a missing one is reported with status `error`.
  expect(await read('a', 'clip', 'gone')).toMatchObject({
    ok: false,
    error: 'Node clip does not have a readable image result',
    images: [{ hasImage: true }, { hasImage: false }, { hasImage: false, status: 'error' }],
  });
  expect(await read('1', '2', '3', '4', '5')).toMatchObject({ ok: false });
  // An unknown tool is answered with an error and doesn't throw, so the agent can carry on.
  expect(await call('imageEdit', {})).toMatchObject({
    error: 'Unsupported new-agent tool: imageEdit',
  });
});
