/*
 * Checks the rules by which an agent's tool calls are carried out, put off or refused within one
 * run. Each test opens a project with a few nodes, sends calls with a step number and looks at the
 * answer, the canvas and the provider's jobs. Calls with the same step belong to one answer of the
 * model, and many rules turn on whether a call comes in the same step as an earlier one or in a
 * later step. A review asks beforehand what a call would do, and the consent it yields can be
 * handed back with the real call.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { MessageDoubt } from '../../shared/agent/run.ts';
import { makeNode } from '../../tests/kit/make-node.ts';
import { openWithAgent } from './testing.ts';

const position = { x: 0, y: 0 };
const owl = { clientRef: 'owl', type: 'Image', prompt: 'An owl', position };
const order = (...nodeIds: string[]) => ({ nodeIds, mode: 'targets_only' });
const update = (nodeId: string, patch: object) => ({ updates: [{ target: { nodeId }, patch }] });
/**
 * The settings that pictures and finished nodes start with. An update to 16:9 therefore changes
 * nothing on them, while 9:16 or the model plain does.
 */
const model = { imageModel: 'rich', aspectRatio: '16:9', resolution: '2K' };
const pictures = (...ids: string[]) =>
  ids.map((id) => makeNode(id, 'Image', { prompt: id, ...model }));
const film = { status: 'success', resultUrl: 'rain.mp4', prompt: 'calm rain' } as const;

beforeEach(() => {
  vi.spyOn(console, 'debug').mockReturnValue();
});

/** Calls in one answer of the assistant's model. */
async function openWithAnswers(...given: Parameters<typeof openWithAgent>) {
  const open = await openWithAgent(...given);
  const { tools, here, provider } = open;
  let calls = 0;
  // Gives each call an id of its own, so that a second call with the same input is not a repeat of
  // the first but a new request.
  const makeCall = (step: number, toolName: string, input: unknown) => {
    calls += 1;
    return { toolCallId: `c${calls}`, toolName, input, step };
  };
  return {
    ...open,
    answer: (step: number, toolName: string, input: unknown) =>
      tools.executeToolCall(makeCall(step, toolName, input), here()),
    // Step 99 lies after all steps used in these tests, so a review is judged as a call from a
    // later answer.
    review: (toolName: string, input: unknown) =>
      tools.reviewCall(makeCall(99, toolName, input), here().runId),
    async deliver(outcome?: 'error') {
      for (const jobId of provider.underWay()) await provider.finish(jobId, outcome);
    },
  };
}

test('nothing is ordered beside a change that failed, and later only what it did not concern', async () => {
  const { answer, review, provider } = await openWithAnswers(pictures('a', 'b'));
  await answer(1, 'updateNodes', update('a', { aspectRatio: '5:1' }));
  // Still step 1, so the failed change holds back the whole order, even b, which it did not
  // concern.
  const refused = await answer(1, 'queueNodes', order('a', 'b'));
  expect(refused).toMatchObject({
    ok: false,
    error: expect.stringMatching(/updateNodes.*has failed.*5:1/),
    skippedNodeIds: ['a', 'b'],
  });
  expect(review('queueNodes', order('a')).hasEffect).toBe(false);
  // In the next answer only a is held back. The empty object matches a warning with any content,
  // but the lists must be equally long, so there are exactly two warnings.
  expect(await answer(2, 'queueNodes', order('a', 'b'))).toMatchObject({
    queuedNodeIds: ['b'],
    skippedNodeIds: ['a'],
    warnings: [{}, { message: expect.stringContaining('Node a: Its latest change has failed') }],
  });
  // The change that succeeds is to the prompt, not to the ratio that failed, and it still frees
  // the node for an order in the same step.
  await answer(3, 'updateNodes', update('a', { prompt: 'A wide a' }));
  expect(await answer(3, 'queueNodes', order('a'))).toMatchObject({ queuedNodeIds: ['a'] });
  // One job for b from step 2 and one for a from step 3; the refused orders have left none.
  expect(provider.jobs.size).toBe(2);
});

test('a clip waits for the change of its text that failed', async () => {
  const { answer, canvas, tools } = await openWithAnswers([
    makeNode('script', 'Text', { prompt: 'A long scene' }),
    makeNode('clip', 'Video', { parentIds: ['script'] }),
  ]);
  tools.noteReadNodes(['script']);
  // The person writes after the agent has read the text, so the agent's update rests on outdated
  // words and is refused as premature.
  canvas.edit({ kind: 'patch', id: 'script', patch: { prompt: 'A long, sad scene' } });
  const { title } = canvas.getNode('script')!;
  const changed = await answer(
    1,
    'updateNodes',
    update('script', { title, prompt: 'A short one' }),
  );
  expect(changed).toMatchObject({ ok: false, skipped: 'premature' });
  // The clip itself has no failed change. The failure reaches it through parentIds, since it would
  // be made from the old text.
  const clip = await answer(2, 'queueNodes', order('clip'));
  expect(clip.error).toContain('The latest change of its input script has failed');
});

test('a new node waits for the change that came before it and failed', async () => {
  const { answer, provider } = await openWithAnswers(pictures('a'));
  const joined = {
    connections: [{ source: { nodeId: 'a' }, target: { clientRef: 'owl' }, inputRole: 'image' }],
  };
  // No node is called owl yet, so this fails, but the failure is kept for that name.
  expect(await answer(1, 'connectNodes', joined)).toMatchObject({ ok: false });
  const { createdNodeIds = {} } = await answer(1, 'createNodes', { nodes: [owl] });
  const its = order(createdNodeIds.owl!);
  // The order gives the new node's id, not its name, so the failure noted for owl must have passed
  // on to the node that got the name.
  expect((await answer(2, 'queueNodes', its)).error).toContain('Its latest change has failed');
  // The same connection now finds its target, and its success lifts the failure within the same
  // step.
  expect(await answer(3, 'connectNodes', joined)).toMatchObject({ ok: true });
  expect(await answer(3, 'queueNodes', its)).toMatchObject({ ok: true });
  expect(provider.jobs.size).toBe(1);
});

test('a name from an earlier message orders and deletes nothing, since it may be given anew', async () => {
  const { tools, here, node, provider } = await openWithAgent([]);
  // The toolCallId is just the tool's name, so the last order below shares its id with the refused
  // one. It still goes through, as it belongs to another run.
  const call = (toolName: string, input: object, runId: string) =>
    tools.executeToolCall({ toolCallId: toolName, toolName, input }, { ...here(), runId });
  const { createdNodeIds = {} } = await call('createNodes', { nodes: [owl] }, 'first');
  const named = { targets: [{ clientRef: 'owl' }], mode: 'targets_only' };
  for (const toolName of ['queueNodes', 'deleteNodes']) {
    // The refusal tells the id to use instead, so the agent can still reach the node on purpose.
    const { ok, error } = await call(toolName, named, 'second');
    expect([ok, error]).toEqual([
      false,
      expect.stringContaining(`use its id: ${createdNodeIds.owl}`),
    ]);
  }
  expect(node(createdNodeIds.owl!)).toBeDefined();
  expect(provider.jobs.size).toBe(0);
  expect(await call('queueNodes', named, 'first')).toMatchObject({ ok: true });
});

test('a node can be named by its title or number, if only one has it', async () => {
  const { answer, node } = await openWithAnswers([
    makeNode('a', 'Image', { title: 'Harbour', calloutCode: '1' }),
    ...['b', 'c'].map((id) => makeNode(id, 'Image', { title: 'Boat' })),
  ]);
  // The index serves as the step: Harbour is tried in step 0 and the number 1 in step 1, and both
  // must reach node a.
  for (const [step, name] of ['Harbour', '1'].entries()) {
    await answer(step, 'updateNodes', update(name, { prompt: `Fog ${step}` }));
    expect(node('a').prompt).toBe(`Fog ${step}`);
  }
  // Two nodes have this title, so the call is refused rather than settled by a guess, which could
  // delete the wrong one.
  expect(await answer(2, 'deleteNodes', { targets: [{ nodeId: 'Boat' }] })).toMatchObject({
    ok: false,
  });
});

test('an update that changes nothing is told as none', async () => {
  const { answer, canvas, tools } = await openWithAnswers(pictures('a'));
  // The prompt of a is already the letter a, so the call succeeds but reports that it was
  // needless.
  expect(await answer(1, 'updateNodes', update('a', { prompt: 'a' }))).toMatchObject({
    ok: true,
    skipped: 'needless',
  });
  tools.noteReadNodes(['a']);
  canvas.edit({ kind: 'patch', id: 'a', patch: { prompt: 'The words of the person' } });
  const repeated = update('a', { prompt: 'Fog', aspectRatio: '16:9' });
  // The ratio is already 16:9, so the prompt is all that would change, and the person has
  // rewritten it since it was read. The error quotes their words, which gives the agent the
  // current text.
  expect(await answer(2, 'updateNodes', repeated)).toMatchObject({
    ok: false,
    skipped: 'premature',
    error: expect.stringContaining('The words of the person'),
  });
});

test.each([
  ['invalid', update('a', { prompt: 5 })],
  ['cut off', JSON.stringify(update('a', { prompt: 'A long scene' })).slice(0, -9)],
])('a call that the backend has refused as %s counts as a failed change', async (_, input) => {
  const { answer, tools } = await openWithAnswers(pictures('a'));
  const broken = { toolName: 'updateNodes', input, step: 1 };
  // The call never reached executeToolCall; it is only reported, for the run that here() names.
  // Later orders must then meet its error just as if it had failed there.
  tools.recallToolCall(broken, 'run', { ok: false, error: 'Not valid.' });
  for (const step of [1, 2]) {
    const { error } = await answer(step, 'queueNodes', order('a'));
    expect(error).toContain('Not valid.');
  }
});

test('what a run has made and not changed since is generated again only with consent', async () => {
  const open = await openWithAnswers(pictures('a', 'b'));
  const { answer, review, deliver, canvas, provider, here } = open;
  await answer(1, 'queueNodes', order('a', 'b'));
  // One picture succeeds and the other fails, so the next order of both has one finished and one
  // missing node.
  await provider.finish(provider.underWay()[0]!);
  await deliver('error');
  // After a failure, only what is missing is made.
  expect(review('queueNodes', order('a', 'b'))).toMatchObject({ isRepeated: false });
  expect(await answer(2, 'queueNodes', order('a', 'b'))).toMatchObject({ queuedNodeIds: ['b'] });
  await deliver();

  const { isRepeated, asked } = review('queueNodes', order('a'));
  // The keys of asked are the ids of the nodes that need consent.
  expect([isRepeated, Object.keys(asked)]).toEqual([true, ['a']]);
  expect(await answer(3, 'queueNodes', order('a'))).toMatchObject({ ok: false });
  // A new title and the same prompt give no other picture, so the order still counts as a repeat.
  await answer(3, 'updateNodes', update('a', { title: 'Another name', prompt: 'a' }));
  expect(review('queueNodes', order('a')).isRepeated).toBe(true);
  const allowed = { toolCallId: 'allowed', toolName: 'queueNodes', input: order('a') };
  // Consent is the asked object of the review, handed over with the origin of the call. Without it
  // the same order was refused in step 3.
  const made = await open.tools.executeToolCall(allowed, { ...here(), asked });
  expect(made).toMatchObject({ queuedNodeIds: ['a'] });
  await deliver();

  // A new prompt, here from the person, makes the order a new one that needs no consent.
  canvas.edit({ kind: 'patch', id: 'a', patch: { prompt: 'Something else' } });
  expect(review('queueNodes', order('a')).isRepeated).toBe(false);
});

/**
 * Pictures that were there before the run began. The run has not made them itself, so the rule
 * about its own results does not cover them.
 */
const finished = (...ids: string[]) =>
  ids.map((id) =>
    makeNode(id, 'Image', { prompt: id, status: 'success', resultUrl: `/${id}.png`, ...model }),
  );

test('what is finished is generated once more by itself, and left out beside what is new', async () => {
  const { answer, deliver } = await openWithAnswers([
    ...finished('owl', 'fox'),
    ...pictures('boat'),
  ]);
  // Beside the new boat, the finished owl is taken for a slip and left out with a warning. Ordered
  // alone in step 2, it is clearly meant.
  expect(await answer(1, 'queueNodes', order('boat', 'owl'))).toMatchObject({
    queuedNodeIds: ['boat'],
    skippedNodeIds: ['owl'],
    warnings: expect.arrayContaining([
      expect.objectContaining({ message: expect.stringContaining('queue it by itself') }),
    ]),
  });
  await deliver();
  expect(await answer(2, 'queueNodes', order('owl'))).toMatchObject({ queuedNodeIds: ['owl'] });
  await deliver();
  // A fresh window, because the run above has already made an owl. Here both nodes are finished
  // and nothing new stands beside them, so neither is left out.
  const { answer: answerLater } = await openWithAnswers(finished('owl', 'fox'));
  const both = await answerLater(1, 'queueNodes', order('owl', 'fox'));
  expect(both).toMatchObject({ queuedNodeIds: ['owl', 'fox'] });
});

test('an outside agent gets all that it queues, what is finished as well', async () => {
  const nodes = [...finished('owl'), ...pictures('boat')];
  // Without turns the same order as in the test before queues both nodes.
  const { call } = await openWithAgent(nodes, { hasTurns: false });
  const queued = await call('queueNodes', order('boat', 'owl'));
  expect(queued).toMatchObject({ queuedNodeIds: ['boat', 'owl'], skippedNodeIds: [] });
});

test('a rewritten text is a reason to generate all cards that it feeds', async () => {
  const posters = [...finished('a', 'b'), ...pictures('c')];
  const { answer } = await openWithAnswers([
    makeNode('words', 'Text', { prompt: 'Summer sale' }),
    ...posters.map((node) => ({ ...node, parentIds: ['words'] })),
  ]);
  await answer(1, 'updateNodes', update('words', { prompt: 'Winter sale' }));
  // The finished a and b are queued beside the new c, unlike the owl beside the boat, because the
  // text they are made from has changed.
  expect(await answer(1, 'queueNodes', order('a', 'b', 'c'))).toMatchObject({
    queuedNodeIds: ['a', 'b', 'c'],
    skippedNodeIds: [],
  });
});

test('what the message may not want is put off once after other changes: another take, and a deletion', async () => {
  const { answer, review, node } = await openWithAnswers([...finished('owl'), ...pictures('a')]);
  const deletion = { targets: [{ nodeId: 'owl' }] };
  expect(review('deleteNodes', deletion)).toMatchObject({ hasEffect: true });
  // This change has nothing to do with the owl, but from now on the message has been served by
  // something, which casts doubt on a deletion that comes after it.
  await answer(1, 'updateNodes', update('a', { prompt: 'Fog' }));
  // Nobody is asked about it either.
  expect(review('deleteNodes', deletion)).toMatchObject({ hasEffect: false });
  // Both rounds are step 2. Saying it twice in one answer does not count as insisting; the call
  // has to come back in a later step, as it does in step 3.
  for (const _ of ['first', 'repeated in the same answer']) {
    expect((await answer(2, 'queueNodes', order('owl'))).queuedNodeIds).toEqual([]);
    expect((await answer(2, 'deleteNodes', deletion)).error).toContain('call it once more');
  }
  expect(node('owl')).toMatchObject({ status: 'success' });
  expect(await answer(3, 'queueNodes', order('owl'))).toMatchObject({ queuedNodeIds: ['owl'] });
  expect(await answer(3, 'deleteNodes', deletion)).toMatchObject({ ok: true });
});

test('a finished card is not paid again as it is where the message asks for something else', async () => {
  const { tools, here, provider } = await openWithAnswers(finished('owl'));
  const call = (step: number, doubt?: MessageDoubt) => ({
    toolCallId: `${step}`,
    toolName: 'queueNodes',
    input: order('owl'),
    step,
    doubt,
  });
  // Alone, a finished card would normally be queued. The doubt given with the call overrides that,
  // and no job may start.
  expect(await tools.executeToolCall(call(1, 'no-new-take'), here())).toMatchObject({ ok: false });
  expect(provider.jobs.size).toBe(0);
  // In the next step the order is reported as a repeat, which is the case that needs consent.
  expect(tools.reviewCall(call(2, 'no-new-take'), here().runId).isRepeated).toBe(true);
});

test('a node keeps its model unless the person asks for another one', async () => {
  const { tools, here, node } = await openWithAnswers([
    ...pictures('a'),
    makeNode('bare', 'Image', { prompt: 'Nobody has chosen its model', model: 'Banana Pro' }),
  ]);
  // The id contains the patch, so calls with different patches are not taken for repeats.
  // unaskedModels lists the models that the person did not ask for.
  const change = (patch: object, unaskedModels?: string[], id = 'a') =>
    tools.executeToolCall(
      {
        toolCallId: id + JSON.stringify(patch),
        toolName: 'updateNodes',
        input: update(id, patch),
        unaskedModels,
      },
      here(),
    );
  const plain = { imageModel: 'plain', aspectRatio: '1:1', resolution: '1K' };
  // The model is dropped and the prompt is applied, with a warning about the part left out. If
  // only the model was given, as in the next call, nothing remains to do and the call still
  // succeeds.
  const kept = await change({ imageModel: 'plain', prompt: 'A red a' }, ['plain']);
  expect(kept.warnings?.[0]?.message).toContain('keeps its model rich');
  expect(await change({ imageModel: 'plain' }, ['plain'])).toMatchObject({ ok: true });
  expect(node('a')).toMatchObject({ prompt: 'A red a', ...model });
  // No model is listed as unasked this time, so the whole patch applies.
  await change(plain);
  expect(node('a')).toMatchObject(plain);
  // No imageModel was set on this node, so there is no choice to protect and even an unasked model
  // is accepted.
  await change(plain, ['plain'], 'bare');
  expect(node('bare')).toMatchObject(plain);
});

test('a clip may be made again once its picture was', async () => {
  const { answer, review, deliver } = await openWithAnswers([
    ...pictures('frame'),
    makeNode('clip', 'Video', { prompt: 'It moves', parentIds: ['frame'] }),
  ]);
  await answer(1, 'queueNodes', order('clip'));
  await deliver();
  await deliver();
  // At this point another order of the clip would do nothing. The new picture for its frame below
  // is what gives it a reason, although the clip's own fields stay the same.
  expect(review('queueNodes', order('clip')).hasEffect).toBe(false);
  await answer(2, 'updateNodes', update('frame', { prompt: 'Another frame' }));
  await answer(2, 'queueNodes', order('frame'));
  await deliver();
  expect(review('queueNodes', order('clip'))).toMatchObject({
    hasEffect: true,
    isRepeated: false,
  });
});

test('nobody is asked about what would be refused', async () => {
  const { review, answer } = await openWithAnswers(pictures('a'));
  const targets = [{ nodeId: 'a' }, { nodeId: 'Owl' }];
  // One target that names no node is enough: the whole call has no effect, for a as well.
  expect(review('deleteNodes', { targets }).hasEffect).toBe(false);
  expect(review('queueNodes', { targets }).hasEffect).toBe(false);
  expect(review('deleteNodes', { targets: [{ nodeId: 'a' }] })).toMatchObject({
    hasEffect: true,
    asked: { a: 0 },
  });
  // The job is not delivered, so a is still being generated and a second order has nothing to add.
  await answer(1, 'queueNodes', order('a'));
  expect(review('queueNodes', order('a')).hasEffect).toBe(false);
});

test('the same nodes are created once in a run, and again in the next one', async () => {
  const { answer, tools, canvas, here } = await openWithAnswers([]);
  const first = await answer(1, 'createNodes', { nodes: [owl] });
  const nodes = [{ ...owl, position: { x: 900, y: 0 } }];
  // Only the position differs, so these count as the same nodes and the answer gives the ids of
  // the first call.
  const second = await answer(2, 'createNodes', { nodes });
  expect(second).toMatchObject({ ok: true, createdNodeIds: first.createdNodeIds });
  expect(second.warnings?.[0]?.message).toContain('created these nodes before');
  // Other words make another node: the canvas has two after three calls.
  await answer(3, 'createNodes', { nodes: [{ ...owl, prompt: 'A white owl' }] });
  expect(canvas.getState().nodes).toHaveLength(2);
  // This toolCallId is also that of the first call above. In another run it is neither a repeat
  // nor the same creation, so a third node appears.
  const call = { toolCallId: 'c1', toolName: 'createNodes', input: { nodes } };
  await tools.executeToolCall(call, { ...here(), runId: 'next' });
  expect(canvas.getState().nodes).toHaveLength(3);
});

test('a name that a refused call has used anew no longer means the earlier node', async () => {
  const { answer, provider, here, tools } = await openWithAnswers([]);
  await answer(1, 'createNodes', { nodes: [{ ...owl, title: 'owl' }] });
  const later = { ...here(), runId: 'later' };
  const call = (step: number, toolName: string, input: object) =>
    tools.executeToolCall({ toolCallId: toolName, toolName, input, step }, later);
  // The model none gets this call refused, but by then it has claimed the name owl for its own
  // node.
  await call(1, 'createNodes', { nodes: [{ ...owl, settings: { imageModel: 'none' } }] });
  const targets = [{ clientRef: 'owl' }];
  // The earlier node has owl as its title as well, and still the order must not fall back on it:
  // the agent means the node that was never made.
  expect(await call(2, 'queueNodes', { targets })).toMatchObject({ ok: false });
  expect(provider.jobs.size).toBe(0);
});

test('a node is also found when its name stands where its id belongs', async () => {
  const { answer } = await openWithAnswers([]);
  const { createdNodeIds } = await answer(1, 'createNodes', { nodes: [owl] });
  expect(await answer(2, 'queueNodes', order('owl'))).toMatchObject({
    queuedNodeIds: [createdNodeIds?.owl],
  });
});

test('after new words for a finished clip, the run means the copy that has them', async () => {
  const car = makeNode('car', 'Image', { status: 'success', resultUrl: '/car.png' });
  const open = await openWithAnswers([makeNode('clip', 'Video', film), car]);
  const { answer, review, deliver, queue, node, provider } = open;
  // The clip is finished, so new words do not touch it. The update creates a copy that has them
  // and reports its id.
  const { createdNodeIds } = await answer(1, 'updateNodes', update('clip', { prompt: 'hail' }));
  const [copyId = ''] = Object.values(createdNodeIds ?? {});
  // For a careless model also when it says it twice, sets something more or connects an input.
  await answer(2, 'updateNodes', update('clip', { prompt: 'hail', videoDuration: 10 }));
  const connections = [{ source: { nodeId: 'car' }, target: { nodeId: 'clip' } }];
  // The call names the old clip, but the connection has to land on the copy, as does the duration
  // set before it. The title that follows stays with the old clip.
  await answer(2, 'connectNodes', { connections });
  await answer(2, 'updateNodes', update('clip', { title: 'The old one' }));
  expect(node(copyId)).toMatchObject({ parentIds: ['car'], videoDuration: 10 });
  expect(node('clip')).toMatchObject({ ...film, parentIds: [], title: 'The old one' });
  // The clip, its copy and the car: the repeated update has made no second copy.
  expect(open.canvas.getState().nodes).toHaveLength(3);

  // Ordered through the queue and not by the agent, so the run learns of this result without
  // having asked for it.
  queue.requestNodes([copyId]);
  await deliver();
  const paid = provider.jobs.size;
  // The order means the copy, which is finished by now, so nothing is paid again. The review
  // likewise asks about the copy's id.
  expect(await answer(3, 'queueNodes', order('clip'))).toMatchObject({ queuedNodeIds: [] });
  expect(provider.jobs.size).toBe(paid);
  expect(review('queueNodes', order('clip')).asked).toHaveProperty(copyId);
});

test('a text of which only the beginning was shown is not replaced before it was read whole', async () => {
  const { answer, canvas, tools, node } = await openWithAnswers(
    ['long', 'selected', 'attached', 'short'].map((id) =>
      makeNode(id, 'Text', { prompt: `${id} `.repeat(id === 'short' ? 5 : 1000) }),
    ),
  );
  const { nodes } = canvas.getState();
  // The selected and the attached text count as shown whole, and the short one is short enough. Of
  // the long one the agent knows just the beginning.
  tools.noteShownCanvas({ nodes, selectedNodeIds: ['selected'] } as never, ['attached']);
  for (const id of ['selected', 'attached', 'short']) {
    expect(await answer(1, 'updateNodes', update(id, { prompt: 'New' }))).toMatchObject({
      ok: true,
    });
  }
  const before = node('long').prompt;
  const refused = await answer(1, 'updateNodes', update('long', { prompt: 'long long. The end.' }));
  // The refusal carries the entire text, which counts as reading it, so the update in step 2
  // passes without a separate read.
  expect(refused.error).toContain(JSON.stringify(before));
  expect(node('long').prompt).toBe(before);
  await answer(2, 'updateNodes', update('long', { prompt: `${before}The end.` }));
  expect(node('long').prompt).toBe(`${before}The end.`);
});

test('whoever allows a generation has it started', async () => {
  const { review, tools, here, jobs } = await openWithAnswers(pictures('a'));
  // autoStart false would leave the job held. Consent outweighs it, so that a person who has
  // agreed need not start it too.
  const input = { ...order('a'), autoStart: false };
  const { asked } = review('queueNodes', input);
  const call = { toolCallId: 'q', toolName: 'queueNodes', input };
  await tools.executeToolCall(call, { ...here(), asked });
  expect(jobs()).toMatchObject([{ nodeId: 'a', held: false }]);
});

test('the order of a new picture comes back once if the attached photo was forgotten', async () => {
  const photo = { isUploadedAsset: true, status: 'success', resultUrl: '/dog.jpg' } as const;
  const open = await openWithAnswers([makeNode('dog', 'Image', photo)]);
  const { tools, here, provider } = open;
  const { createdNodeIds = {} } = await open.answer(1, 'createNodes', { nodes: [owl] });
  const input = order(createdNodeIds.owl!);
  const queue = (step: number, attachedPictures: string[]) => {
    const toolCallId = `queue ${step} ${provider.jobs.size}`;
    return tools.executeToolCall(
      { toolCallId, toolName: 'queueNodes', input, step, attachedPictures },
      here(),
    );
  };
  for (const _ of ['first', 'repeated in the same answer']) {
    expect(await queue(2, ['dog'])).toMatchObject({
      skipped: 'premature',
      error: expect.stringContaining('connect it first'),
    });
  }
  expect(provider.jobs.size).toBe(0);
  // The photo is still not connected. The order is put off for one answer only, and coming back in
  // step 3 it is taken as meant.
  expect(await queue(3, ['dog'])).toMatchObject({ ok: true });
});

test('a question compares with the picture that is there, also after an earlier one was declined', async () => {
  const made = { prompt: 'a', status: 'success', resultUrl: '/a.png', ...model } as const;
  const { tools, answer } = await openWithAnswers([
    makeNode('a', 'Image', { ...made, carouselSettings: [model] }),
  ]);
  await answer(1, 'updateNodes', update('a', { aspectRatio: '9:16' }));
  const call = { toolCallId: 'q', toolName: 'queueNodes', input: order('a') };
  // The node now asks for 9:16, but its picture was made with 16:9, and that is what the question
  // must compare with. The run is another one than that of the update.
  const { originals } = tools.findConcernedNodes(call, 'later');
  expect(originals.get('a')).toMatchObject(model);
});

test('a question compares a new card with nothing', async () => {
  const { tools, answer } = await openWithAnswers([
    makeNode('photo', 'Image', { status: 'success', resultUrl: '/a.png', aspectRatio: '3:4' }),
  ]);
  await answer(1, 'createNodes', { nodes: [owl] });
  const link = { source: { nodeId: 'photo' }, target: { clientRef: 'owl' }, inputRole: 'image' };
  await answer(2, 'connectNodes', { connections: [link] });
  const input = { targets: [{ clientRef: 'owl' }], mode: 'targets_only' };
  const question = { toolCallId: 'q', toolName: 'queueNodes', input };
  const { nodes, originals } = tools.findConcernedNodes(question, 'run');
  // The question concerns the owl alone. It has no picture yet, and the finished photo that feeds
  // it must not pass for its original.
  expect([nodes.length, originals.size]).toEqual([1, 0]);
});
