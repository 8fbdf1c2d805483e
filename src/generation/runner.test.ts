/*
 * Checks what a run writes into its node and what it orders, from the press of the button to the
 * last answer. The requests that openWindow collects stay open until answer settles them by index,
 * so a test can cancel, delete, undo or open another project in between. With the model APART each
 * variation is a request of its own, so their indexes match; with TOGETHER one request brings all
 * the pictures. Two rules come back throughout: a run that is over writes nothing more, and
 * earlier pictures survive whatever becomes of a new order.
 */
import { expect, test, vi } from 'vitest';
import { Failure } from '../../shared/failure.ts';
import { splitNode } from '../document/changes/stack-changes.ts';
import { indexNodes } from '../document/node-index.ts';
import { APART, FOUR, keys, openWindow, stopTime, TOGETHER } from './testing.ts';

stopTime();

test('pressing Generate twice sends one request, and its picture comes after the earlier ones', async () => {
  const { press, answer, requests, node, onResults } = openWindow({
    status: 'success',
    resultUrl: '/old.png',
    isEditedAsset: true,
  });
  // Both presses come before the first request is out, and the third one while it is open. None of
  // the later ones may order again.
  await Promise.all([press(), press()]);
  expect(node()).toMatchObject({ status: 'loading', resultUrl: '/old.png' });
  await press();
  expect(requests).toEqual([
    {
      nodeId: 'a',
      workflowId: 'project',
      jobId: expect.any(String),
      prompt: 'a fox',
      imageModel: TOGETHER,
      aspectRatio: 'auto',
      resolution: 'Auto',
      variations: 1,
    },
  ]);
  await answer(0, { resultUrl: '/new.png', resultUrls: ['/new.png', '/new2.png'] });
  // The old picture has index 0, so index 1 is the first new one. The mark of an edited asset
  // belonged to the old picture and must not pass to the new ones.
  expect(node()).toMatchObject({ status: 'success', carouselIndex: 1, isEditedAsset: false });
  expect(keys(node()?.resultUrls)).toEqual(['/old.png', '/new.png', '/new2.png']);
  expect(onResults).toHaveBeenCalledTimes(1);
});

test('the canvas tells its cards only once that a generation has started', () => {
  const { press, canvas, node } = openWindow({ imageModel: APART });
  const listener = vi.fn();
  canvas.subscribe(listener);
  // Not awaited, because the start has to show at once. The status and the aspect ratio that the
  // model needs must arrive in one change; two would make the listeners run twice.
  press();
  expect(node()).toMatchObject({ status: 'loading', aspectRatio: '1:1' });
  expect(listener).toHaveBeenCalledTimes(1);
});

test('what is chosen after the order has started stays on the card, and is not ordered', async () => {
  const { press, requests, canvas, document, node } = openWindow({ aspectRatio: '1:1' });
  const patch = { aspectRatio: '16:9', prompt: 'a fox at sea' };
  canvas.edit({ kind: 'patch', id: 'a', patch });
  // The run gets the nodes as they were before the edit, which stands for a change made after the
  // start. It orders from those, and mustn't write its own older settings back over the card.
  await press({ nodes: indexNodes(document.nodes) });
  expect(requests).toMatchObject([{ prompt: 'a fox', aspectRatio: '1024x1024' }]);
  expect(node()).toMatchObject({ status: 'loading', ...patch });
});

test('without any words nothing is sent, and the card still says so once the project is reopened', async () => {
  const earlier = { prompt: ' ', status: 'success', resultUrl: '/old.png' } as const;
  const { press, requests, node, canvas, document, recovery } = openWindow(earlier);
  await press();
  expect(requests).toEqual([]);
  const failure = { status: 'error', errorMessage: expect.stringMatching(/^Cannot generate/) };
  expect(node()).toMatchObject(failure);

  // The node is opened again without its message and with the status success, so resume has to
  // restore the failure from the other fields that the run left on it.
  const { errorMessage, ...kept } = node()!;
  canvas.open({ ...document, nodes: [{ ...kept, status: 'success' }] }, { workflowId: 'project' });
  await recovery.resume();
  expect(node()).toMatchObject(failure);
});

test('a stopped variation stays stopped, and the other one is kept', async () => {
  const { press, answer, runner, node, requests, cancelGeneration } = openWindow({
    imageModel: APART,
    variationCount: 2,
  });
  await press();
  runner.handleCancelGeneration('a', 0);
  expect(node()?.status).toBe('loading');
  // The order of the other variation goes on.
  expect(cancelGeneration.mock.calls).toMatchObject([[{ jobId: requests[0]?.jobId }]]);
  await answer(0, { resultUrl: '/1.png' });
  await answer(1, { resultUrl: '/2.png' });
  expect(node()).toMatchObject({
    status: 'success',
    imageVariations: [{ status: 'failed', cancelled: true }, { status: 'success' }],
  });
  expect(keys([node()?.resultUrl])).toEqual(['/2.png']);
});

test('cancelling brings the earlier state back, and a late picture changes nothing', async () => {
  const earlier = { status: 'queued', resultUrl: '/old.png', carouselIndex: 0 } as const;
  const { press, answer, runner, node, onResults } = openWindow(earlier);
  await press();
  runner.handleCancelGeneration('a');
  // The node was queued before, but returning to that would make it wait for an order that nobody
  // sends. Since it has a picture, it goes back to success.
  expect(node()).toMatchObject({ ...earlier, status: 'success' });
  const cancelled = node();
  await answer(0, { resultUrl: '/late.png' });
  // The same object, not just an equal one: the late answer must not write to the node at all.
  expect(node()).toBe(cancelled);
  expect(onResults).not.toHaveBeenCalled();
});

// The first row is empty, so old is an empty list and the card starts without a picture; the
// second starts with one.
test.each([[], ['/old.png']])(
  'cancelling keeps the pictures that have come, after %j',
  async (...old) => {
    const earlier = old.length > 0 ? ({ status: 'success', resultUrl: old[0] } as const) : {};
    const { press, answer, runner, node, onResults } = openWindow({
      imageModel: APART,
      variationCount: 4,
      ...earlier,
    });
    await press();
    // The answers come in the order 2, 0, but the pictures are kept in the order of their
    // variations, after the old one. The two unanswered variations leave no trace.
    await answer(2, { resultUrl: '/3.png' });
    await answer(0, { resultUrl: '/1.png' });
    runner.handleCancelGeneration('a');
    expect([node()?.status, node()?.imageVariations]).toEqual(['success', undefined]);
    expect(keys(node()?.resultUrls)).toEqual([...old, '/1.png', '/3.png']);
    // This callback measures the aspect ratios of the new pictures.
    expect(onResults).toHaveBeenCalledOnce();
  },
);

test.each([
  { pictures: 1, fields: {} },
  { pictures: 2, fields: { imageModel: APART, variationCount: 2 } },
] as const)(
  'after a failure of $pictures, the inputs of the last result are still known',
  async (order) => {
    // These inputs describe /old.png, which stays on the card when the new order fails. They may
    // only be replaced together with the picture.
    const generationInputs = [
      { parentNodeId: 'photo', parentNodeType: 'Image', role: 'image', sourceKind: 'image' },
    ] as const;
    const { press, answer, node } = openWindow({
      status: 'success',
      resultUrl: '/old.png',
      generationInputs: [...generationInputs],
      ...order.fields,
    });
    await press();
    for (let index = 0; index < order.pictures; index += 1) await answer(index, new Failure('No.'));
    expect(node()).toMatchObject({ status: 'error', generationInputs });
  },
);

test('once the last variation is stopped, the node can be made again', async () => {
  const { press, answer, runner, node, requests } = openWindow({
    imageModel: APART,
    variationCount: 2,
  });
  await press();
  await answer(0, { resultUrl: '/1.png' });
  // Variation 0 is done, so stopping the other one leaves nothing to wait for and has to settle
  // the node. The second press then adds two requests to the first two, which makes four.
  runner.handleCancelGeneration('a', 1);
  expect(node()).toMatchObject({ status: 'success', carouselSettings: [{ prompt: 'a fox' }] });
  await press();
  expect(requests).toHaveLength(4);
});

test('a success ends what was said of its order before', async () => {
  const { press, answer, canvas, node } = openWindow();
  await press();
  const generationErrorDetails = { message: 'Queue job failed during generation.' };
  // This stands for a failure that is written into the node while its run still waits. The answer
  // of the run itself counts for more, and has to remove the details as well as the status.
  canvas.changeWithoutUndo({
    kind: 'patch',
    id: 'a',
    patch: { status: 'error', generationErrorDetails },
  });
  await answer(0, { resultUrl: '/new.png' });
  expect(node()).toMatchObject({ status: 'success', generationErrorDetails: undefined });
});

test('a node that is deleted meanwhile comes back with its picture', async () => {
  const { press, answer, canvas, node } = openWindow();
  await press();
  canvas.edit({ kind: 'remove', ids: ['a'] });
  // The answer is written to the deleted node too, so the picture is there when undo brings it
  // back. Dropping it would lose something already paid for.
  await answer(0, { resultUrl: '/new.png' });
  expect(node()).toBeUndefined();
  canvas.undo();
  expect(node()).toMatchObject({ status: 'success' });
  expect(keys([node()?.resultUrl])).toEqual(['/new.png']);
});

test('nothing is paid for a node that is gone before its request', async () => {
  const { press, remove, canvas, requests, node } = openWindow();
  // Not awaited: the press has marked the node as loading, but its request isn't out yet when the
  // node is removed. Undo must then bring it back idle and not loading, or it would wait forever.
  const pressed = press();
  remove();
  await pressed;
  expect(requests).toEqual([]);
  canvas.undo();
  expect(node()?.status).toBe('idle');
  await press();
  expect(requests).toHaveLength(1);
});

test.each([
  { what: 'a picture', fields: {}, isBack: false },
  { what: 'a picture that undo has brought back', fields: {}, isBack: true },
  { what: 'two pictures', fields: { imageModel: APART, variationCount: 2 }, isBack: false },
] as const)('an order that ends with its node leaves no failure: $what', async (order) => {
  const { press, answer, remove, canvas, requests, node, cancelGeneration } = openWindow({
    status: 'success',
    resultUrl: '/old.png',
    ...order.fields,
  });
  await press();
  // Read before the removal, since node() finds nothing afterwards. One cancellation with this id
  // is expected, also for the order of two pictures.
  const jobId = node()?.generationJobId;
  remove();
  expect(cancelGeneration.mock.calls).toMatchObject([[{ nodeId: 'a', jobId }]]);
  // The failure has to be swallowed whether undo comes before the answers or after them. The last
  // press shows that the run is really over, as it sends as many requests as the first.
  if (order.isBack) canvas.undo();
  const sent = requests.length;
  for (const index of requests.keys()) await answer(index, new Failure('Generation cancelled'));
  if (!order.isBack) canvas.undo();
  expect(node()).toMatchObject({ status: 'success', resultUrl: '/old.png' });
  expect(node()?.errorMessage).toBeUndefined();
  await press();
  expect(requests).toHaveLength(2 * sent);
});

test('cancelling after a split leaves the pictures that undo brings back', async () => {
  const { press, canvas, runner, node } = openWindow(FOUR);
  // The split leaves /1.png on this card. Cancelling must return to that state, and a single undo
  // must then reach the split: neither the run nor its end may take an undo step or touch the four
  // pictures.
  canvas.edit(splitNode('a', canvas.getDocument())?.changes ?? []);
  await press();
  runner.handleCancelGeneration('a');
  expect(node()).toMatchObject({ status: 'success', resultUrl: '/1.png', resultUrls: undefined });
  canvas.undo();
  expect(node()).toMatchObject(FOUR);
});

test('a run of a canvas that was left writes nothing into the one that is open', async () => {
  const { press, answer, canvas, document, node } = openWindow();
  await press();
  // The same document under another project id, so it has a node with the same id. Only the check
  // that the run still belongs to the open canvas keeps the picture out of it.
  canvas.open(document, { workflowId: 'copy', revision: 1 });
  await answer(0, { resultUrl: '/new.png' });
  expect(node()).toMatchObject({ status: 'idle' });
});

test('a failure says what happened and which run it was', async () => {
  const { press, answer, node } = openWindow();
  await press();
  // The message is a JSON text as a service may send it; the card shows only the sentence inside,
  // while the code goes into the details.
  await answer(0, new Failure('{"error":{"message":"The prompt is too long."}}', { code: 'LONG' }));
  expect(node()).toMatchObject({
    status: 'error',
    errorMessage: 'The prompt is too long.',
    generationErrorDetails: { workflowId: 'project', modelId: TOGETHER, code: 'LONG' },
  });
});

test('a run that is given up is cancelled at the backend, and what still comes changes nothing', async () => {
  const { press, answer, node, runner, requests, cancelGeneration } = openWindow();
  await press();
  runner.handleCancelGeneration('a');
  const [{ jobId } = {}] = requests;
  expect(cancelGeneration).toHaveBeenCalledWith({ nodeId: 'a', workflowId: 'project', jobId });
  await answer(0, { resultUrl: '/late.png' });
  // The job id has to go as well, or a later resume would take the node for one that still awaits
  // this order.
  expect(node()).toMatchObject({ status: 'idle', generationJobId: undefined });
});

test('an order of an earlier session is cancelled before the node knows of it', () => {
  const { node, runner, cancelGeneration } = openWindow({ status: 'queued' });
  // The second argument names a variation, and undefined means the whole node. The job id is
  // passed in because a queued node doesn't hold it yet.
  runner.handleCancelGeneration('a', undefined, 'job');
  expect(cancelGeneration.mock.calls).toMatchObject([[{ nodeId: 'a', jobId: 'job' }]]);
  expect(node()?.status).toBe('idle');
});

test('whoever stops waiting for one of several pictures keeps those that are there', async () => {
  const { press, answer, node, runner, cancelGeneration } = openWindow();
  const resultUrls = ['/1.png', '/3.png'];
  // The backend answers the cancellation with what it had made by then, so stopping can still
  // bring a result.
  cancelGeneration.mockResolvedValue({
    kept: { status: 'success', resultUrl: '/1.png', resultUrls, missingResults: 'No image 2' },
  });
  await press();
  // Pending ends the run here, so the kept pictures reach the node through the cancellation and
  // not through an answer. They come a moment later, hence the step of zero.
  await answer(0, { status: 'pending' });
  runner.handleCancelGeneration('a');
  await vi.advanceTimersByTimeAsync(0);
  expect(keys(node()?.resultUrls)).toEqual(resultUrls);
  expect(node()).toMatchObject({
    status: 'success',
    errorMessage: 'Some pictures are missing',
    generationErrorDetails: { action: 'No image 2' },
  });
});
