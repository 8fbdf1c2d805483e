/*
 * Checks how a node gets its result or its failure when the run that ordered it no longer brings
 * the answer. A test opens a window around a node, sets with backendSays what a status request
 * will get, and then moves the stopped clock or calls the recovery itself. Ten seconds is
 * ASK_EVERY in recovery.ts, so a step of that length reaches the next regular check. An order is
 * started with press, and answer settles the request with the given index. The record has to be
 * set before the clock moves or resume runs, because the check works with what it finds then.
 */
import { expect, test, vi } from 'vitest';
import { Failure } from '../../shared/failure.ts';
import type { GenerationStatusResponse } from '../../shared/generation-answers.ts';
import { APART, after, keys, openWindow, SOUND, START, stopTime, VIDEO } from './testing.ts';

stopTime();

test('a variation whose answer was lost is waited for, and joins the other one', async () => {
  const { press, answer, node, backendSays } = openWindow({ imageModel: APART, variationCount: 2 });
  await press();
  // INTERRUPTED is one of the codes of isAnswerLost: the order may still go on, so this variation
  // is neither failed nor finished, and the node has to stay loading even after the other one has
  // succeeded.
  await answer(0, new Failure('Morlavex was interrupted.', { code: 'INTERRUPTED' }));
  await answer(1, { resultUrl: '/2.png' });
  expect(node()?.status).toBe('loading');
  backendSays({ status: 'success', resultUrl: '/1.png', resultUrls: ['/1.png', '/2.png'] });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(node()).toMatchObject({ status: 'success', errorMessage: undefined });
  // The backend lists both pictures, but /2.png is on the card already. It keeps its place and
  // isn't added twice; only /1.png is appended.
  expect(keys(node()?.resultUrls)).toEqual(['/2.png', '/1.png']);
});

// The order made /1.png and /2.png, at indexes 1 and 2, while /old.png at index 0 came before it.
// From index 0 the card moves to 1, the first picture of the order. Index 2 is already one of
// them, so the person's choice stays.
test.each([
  { shown: 0, what: 'an earlier one', next: 1 },
  { shown: 2, what: 'one that was chosen among them', next: 2 },
])('a card whose other pictures are lost shows a new one after $what', async ({ shown, next }) => {
  const { recovery, node, backendSays } = openWindow({
    status: 'success',
    generationJobId: 'job',
    resultUrl: '/old.png',
    resultUrls: ['/old.png', '/1.png', '/2.png'],
    carouselIndex: shown,
  });
  const resultUrls = ['/1.png', '/2.png'];
  backendSays({ status: 'success', resultUrls, missingResults: 'Morlavex was closed.' });
  await recovery.resume();
  expect(node()).toMatchObject({ carouselIndex: next, errorMessage: 'Some pictures are missing' });
});

test('an order that never got through says so', async () => {
  const { press, answer, node } = openWindow();
  await press();
  await answer(0, new Failure('Morlavex was interrupted.', { code: 'INTERRUPTED' }));
  // The lost answer alone doesn't decide anything. Only the status check can tell that the backend
  // has no such order, and then the message may say that it cost nothing.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(node()).toMatchObject({
    status: 'error',
    errorMessage: expect.stringContaining('nothing was charged'),
  });
});

test('a clip that a later session finds is shown, and gives its own picture to others', async () => {
  const { press, answer, node, backendSays } = openWindow({
    type: 'Video',
    ...VIDEO,
    status: 'success',
    resultUrl: '/old.mp4',
    lastFrame: '/old.png',
  });
  await press();
  await answer(0, { status: 'pending' });
  backendSays({ status: 'success', resultUrl: '/new.mp4', generationStartedAt: after(1) });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(keys([node()?.resultUrl])).toEqual(['/new.mp4']);
  // The new clip is added behind the old one, so it is shown at index 1. The stored lastFrame was
  // taken from /old.mp4; if it stayed, connected nodes would get a picture of the wrong clip.
  expect(node()).toMatchObject({ status: 'success', carouselIndex: 1, lastFrame: undefined });
});

test('a pending answer is followed until the picture is there', async () => {
  const { press, answer, node, runner, backendSays } = openWindow();
  await press();
  // The record is set before the answer, so that a check that follows at once finds the order
  // under way and not missing.
  backendSays({ status: 'pending', generationStartedAt: after(1) });
  await answer(0, { status: 'pending' });
  // A pending answer ends the run in this window although the node still shows loading. From here
  // on only the status checks can finish it.
  expect(runner.isGenerationActive('a')).toBe(false);
  await vi.advanceTimersByTimeAsync(15_000);
  expect(node()?.status).toBe('loading');
  backendSays({ status: 'success', resultUrl: '/new.png', generationStartedAt: after(1) });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(node()).toMatchObject({ status: 'success', generationRecoveryLabel: undefined });
  expect(keys([node()?.resultUrl])).toEqual(['/new.png']);
});

test('an order that is stopped while the node only waits for it leaves no failure', async () => {
  const { press, answer, node, backendSays } = openWindow();
  await press();
  await answer(0, { status: 'pending' });
  // The record is newer than the start of the run, so it does concern this order. A cancelled
  // order is no error to show: the node goes back to idle and drops the job id, so nothing waits
  // for it any longer.
  backendSays({ status: 'error', errorMessage: 'Generation cancelled', updatedAt: after(1) });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(node()).toMatchObject({ status: 'idle', generationJobId: undefined });
  expect(node()?.errorMessage).toBeUndefined();
});

test.each(['queued', 'preparing', 'uploading'])(
  'an order that is %s is asked for every second until it is out',
  async (phase) => {
    const { press, asked, backendSays } = openWindow();
    await press();
    backendSays({ status: 'pending', phase });
    await vi.advanceTimersByTimeAsync(1000);
    backendSays({ status: 'pending', phase: 'generating' });
    await vi.advanceTimersByTimeAsync(5000);
    // Within these six seconds the regular interval would ask only once, when the node starts
    // loading. The two other requests come from the pace of one second, which stops once an answer
    // says generating; otherwise there would be about seven.
    expect(asked).toHaveLength(3);
  },
);

test('a node whose answer was lost goes on asking for its own order, and shows its result', async () => {
  const { canvas, press, answer, node, requests, asked, backendSays } = openWindow();
  await press();
  await answer(0, new Failure('Stopped waiting', { code: 'DESKTOP_GENERATION_WAIT_TIMEOUT' }));
  expect(node()?.status).toBe('loading');
  // After "Save as", the canvas belongs to another project than the order.
  canvas.saved({ workflowId: 'copy', revision: 1, version: canvas.getState().version });
  backendSays({ status: 'success', resultUrl: '/new.png', generationStartedAt: after(-600) });
  await vi.advanceTimersByTimeAsync(10_000);
  // The job id decides which order is asked for, so the new project id makes no difference. It
  // also lets the result count although it is dated before the start of this run.
  expect(new Set(asked)).toEqual(new Set([requests[0]?.jobId]));
  expect(node()).toMatchObject({ status: 'success', errorMessage: undefined });
  expect(keys([node()?.resultUrl])).toEqual(['/new.png']);
});

test('a failure stays through a restart, until its own order brings a result after all', async () => {
  const details = { jobId: 'job', message: 'The service is busy.' };
  const { recovery, node, backendSays } = openWindow({ generationErrorDetails: details });
  backendSays({ status: 'error', errorMessage: 'Other words' });
  await recovery.resume();
  // The message kept in the node's error details wins over the words the backend now uses, so the
  // person reads the same failure as before the restart.
  expect(node()).toMatchObject({ status: 'error', errorMessage: 'The service is busy.' });

  // A second window starts from the same saved node, now with a result on record. The job id in
  // the details still ties the node to that order, so the failure must give way.
  const later = openWindow({ generationErrorDetails: details });
  later.backendSays({ status: 'success', resultUrl: '/new.png' });
  await later.recovery.resume();
  expect(later.node()).toMatchObject({ status: 'success', errorMessage: undefined });
});

test('a job that is taken up again after a restart brings what it made since', async () => {
  const { press, answer, node, backendSays } = openWindow();
  await press();
  // The job started before the button was pressed. waitFor takes the earliest generationStartedAt
  // as the start of the wait, so a result with that same date isn't mistaken for one of an earlier
  // run.
  await answer(0, { status: 'pending', generationStartedAt: after(-60) });
  backendSays({ status: 'success', resultUrl: '/new.png', generationStartedAt: after(-60) });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(keys([node()?.resultUrl])).toEqual(['/new.png']);
});

test('what the backend says of an earlier run does not end the one that is under way', async () => {
  const { press, answer, node, backendSays } = openWindow();
  backendSays({ status: 'error', errorMessage: 'Old', updatedAt: after(-60) });
  await press();
  // Regular checks fall into these 20 seconds and find the old error each time. It is dated before
  // this run, so the node must go on waiting for its own answer.
  await vi.advanceTimersByTimeAsync(20_000);
  expect(node()?.status).toBe('loading');
  await answer(0, { resultUrl: '/new.png' });
  expect(node()?.status).toBe('success');
});

test('a project that opens again takes up what went on without it', async () => {
  // The backend's job started after the time at which the node was last settled, so it is news for
  // this node and not the run whose outcome it already has.
  const { recovery, node, backendSays } = openWindow({ generationSettledAt: START.getTime() });
  backendSays({ status: 'pending', generationStartedAt: after(5) });
  await recovery.resume();
  expect(node()?.status).toBe('loading');
  backendSays({ status: 'success', resultUrl: '/new.png', generationStartedAt: after(5) });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(node()?.status).toBe('success');
});

test('an order that still goes on is asked for whenever its project opens', async () => {
  const { canvas, document, recovery, node, backendSays } = openWindow({ generationJobId: 'job' });
  backendSays({ status: 'pending', generationStartedAt: after(-5) });
  await recovery.resume();
  expect(node()?.status).toBe('loading');
  canvas.open(document, { workflowId: 'project', revision: 1 });
  expect(node()?.status).not.toBe('loading');
  // The first resume has noted the node in askedAtOpening, which would keep it from being asked
  // for again. It is asked for all the same because awaitedJobOf still finds an order in it.
  await recovery.resume();
  expect(node()?.status).toBe('loading');
});

test('a picture that was made here comes to the version of the project that is opened in place of this one', async () => {
  const { canvas, document, recovery, press, answer, node, backendSays } = openWindow();
  backendSays({ status: 'none' });
  // This notes the node as asked for. The press then makes it load, and follow removes the note
  // again. Without that, the last resume would skip the node, since the version opened in between
  // knows nothing of the order.
  await recovery.resume();
  await press();
  await answer(0, { resultUrl: '/new.png' });
  canvas.open(document, { workflowId: 'project', revision: 2 });
  expect(node()?.resultUrl).toBeUndefined();
  backendSays({ status: 'success', resultUrl: '/new.png', generationStartedAt: after(1) });
  await recovery.resume();
  expect(keys([node()?.resultUrl])).toEqual(['/new.png']);
});

test('what is answered while the project opens once more is asked for again', async () => {
  const { canvas, document, recovery, node, backendSays } = openWindow();
  backendSays({ status: 'error', errorMessage: 'The service is busy.', updatedAt: after(-5) });
  // Not awaited, so that the project is opened while the answer is still on its way. The first
  // resume then sees that openings has changed and returns before it notes the node as asked for,
  // which leaves the second one free to ask.
  const first = recovery.resume();
  canvas.open(document, { workflowId: 'project', revision: 1 });
  await first;
  await recovery.resume();
  expect(node()).toMatchObject({ status: 'error', errorMessage: 'The service is busy.' });
});

test('what comes of an earlier order does not end the wait for a new one', async () => {
  const { recovery, node, backendSays } = openWindow({ status: 'queued' });
  backendSays({ status: 'error', errorMessage: 'Old', updatedAt: after(-60) });
  await recovery.resume();
  expect(node()).toMatchObject({ status: 'queued' });
  const other = openWindow({ status: 'queued' });
  other.backendSays({ status: 'success', resultUrl: '/old.png', generationStartedAt: after(-60) });
  await other.recovery.resume();
  expect(other.node()?.status).toBe('queued');
  // The old picture is still worth having, so it is added to the card, but the node stays queued:
  // its new order has yet to be sent.
  expect(keys([other.node()?.resultUrl])).toEqual(['/old.png']);
});

test('a project that opens before the backend can answer asks again', async () => {
  const { recovery, node, backendSays } = openWindow();
  backendSays(new Error('It is still starting'));
  // Awaiting this would hang the test: after the failed request resume pauses for ten seconds, and
  // the clock only moves further down. The step of zero lets the first request fail before the
  // record changes.
  void recovery.resume();
  await vi.advanceTimersByTimeAsync(0);
  backendSays({ status: 'error', errorMessage: 'Morlavex was closed.', updatedAt: after(-60) });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(node()?.errorMessage).toBe('Morlavex was closed.');
});

// isTakenUp is what resumeJob returns, and false tells the caller to send the order. The case that
// was given up returns true although nothing was found, because nobody wants it sent any more.
test.each<{
  what: string;
  status: GenerationStatusResponse;
  isWanted?: boolean;
  isTakenUp: boolean;
  now: string;
}>([
  {
    what: 'goes on',
    status: { status: 'pending', generationStartedAt: after(5) },
    isTakenUp: true,
    now: 'loading',
  },
  { what: 'is unknown', status: { status: 'none' }, isTakenUp: false, now: 'queued' },
  {
    what: 'was given up for another one',
    status: { status: 'none' },
    isWanted: false,
    isTakenUp: true,
    now: 'queued',
  },
])(
  'a queued request of an earlier session that $what',
  async ({ status, isWanted = true, isTakenUp, now }) => {
    const { recovery, node, backendSays } = openWindow({ status: 'queued' });
    backendSays(status);
    expect(await recovery.resumeJob('a', { jobId: 'job', isWanted: () => isWanted })).toBe(
      isTakenUp,
    );
    expect(node()?.status).toBe(now);
    // The result has to hold beyond the next regular check, too.
    await vi.advanceTimersByTimeAsync(10_000);
    expect(node()?.status).toBe(now);
  },
);

test('what was about to be sent when the window closed is shown as sent, and goes out if it was not', async () => {
  const order = { generationJobId: 'job', generationCancelable: false };
  const { recovery, node, backendSays } = openWindow({ status: 'queued', ...order });
  const resume = () => recovery.resumeJob('a', { jobId: 'job', isWanted: () => true });
  backendSays({ status: 'none' });
  const isTakenUp = resume();
  // Checked before the promise is awaited: the saved job id with generationCancelable false is
  // enough to show the node as sent before the backend has answered. When it then knows no such
  // order, the node returns to queued and the caller sends it.
  expect(node()?.status).toBe('loading');
  expect(await isTakenUp).toBe(false);
  expect(node()?.status).toBe('queued');

  backendSays({ status: 'success', resultUrl: '/new.png' });
  expect(await resume()).toBe(true);
  // resumeJob only starts the check that fetches the picture and doesn't wait for it, so pending
  // promises must run first.
  await vi.advanceTimersByTimeAsync(0);
  expect(keys([node()?.resultUrl])).toEqual(['/new.png']);
});

test('what another window makes, which only that one knows, is not shown as unmade', async () => {
  const { recovery, node, backendSays } = openWindow({
    imageModel: 'morlavex-nano-banana-2',
    generationJobId: 'elsewhere',
  });
  backendSays({ status: 'none' });
  await recovery.resume();
  // No record doesn't prove that nothing was ordered here, so the message warns that generating
  // again means paying again.
  expect(node()).toMatchObject({
    status: 'error',
    errorMessage: expect.stringContaining('Another window has ordered this'),
  });
});

test('what was sent is not sent again when the records are lost, and may have been charged', async () => {
  const { recovery, node, sent, backendSays } = openWindow({ status: 'queued' });
  // With the job among the sent ones, resumeJob returns true without asking the backend. If it
  // returned false, the caller would order and pay a second time.
  sent.add('job');
  const job = { jobId: 'job', isWanted: () => true };
  backendSays(new Error('It is still starting'));
  expect(await recovery.resumeJob('a', job)).toBe(true);
  await vi.advanceTimersByTimeAsync(0);
  // A failed request says nothing about the order, so the node keeps waiting. Only the answer
  // none, ten seconds later, turns it into an error.
  expect(node()?.status).toBe('loading');
  backendSays({ status: 'none' });
  await vi.advanceTimersByTimeAsync(10_000);
  const errorMessage = expect.stringContaining('may have been charged');
  // If the backend finds its records again, the node still takes the result.
  expect(node()).toMatchObject({
    status: 'error',
    errorMessage,
    generationErrorDetails: { jobId: 'job' },
  });
});

test('an order counts as sent once the backend has it on record', async () => {
  const { press, requests, sent, backendSays } = openWindow();
  await press();
  backendSays({ status: 'pending', phase: 'preparing' });
  await vi.advanceTimersByTimeAsync(1000);
  // While it is preparing, the order may not have gone out yet. Marking it as sent now would keep
  // it from being sent after a restart.
  expect(sent.size).toBe(0);
  backendSays({ status: 'pending', phase: 'running' });
  await vi.advanceTimersByTimeAsync(1000);
  expect([...sent]).toEqual([requests[0]?.jobId]);
});

test('an order is known as sent as soon as its new project is saved', async () => {
  const { canvas, document, sent, backendSays } = openWindow();
  // Opened without a workflowId, the project has no id under which the backend could be asked, so
  // nothing can be learned about the order until it is saved.
  canvas.open(document);
  backendSays({ status: 'pending', phase: 'running' });
  const patch = { status: 'loading', generationJobId: 'job' } as const;
  canvas.changeWithoutUndo({ kind: 'patch', id: 'a', patch });
  await vi.advanceTimersByTimeAsync(1500);
  expect(sent.size).toBe(0);
  canvas.saved({ workflowId: 'new', revision: 1, version: 0 });
  // Only 2.5 seconds have passed since the node began to load, so the regular interval has no part
  // in this: the order is looked for at the quick pace until it is found.
  await vi.advanceTimersByTimeAsync(1000);
  expect([...sent]).toEqual(['job']);
});

test('a cut that a restart broke off is over, and says nothing of an order', async () => {
  const loading = { status: 'loading', generationJobId: 'job', generationStartTime: 1 } as const;
  const fields = { ...loading, prompt: '', parentIds: ['sound'], trimEnd: 2 };
  const { node, recovery } = openWindow({ type: 'Audio Trim', ...fields }, [SOUND]);
  await recovery.resume();
  // resume doesn't wait for nodes that are already loading; follow checks them on its own. This
  // step lets that check finish.
  await vi.advanceTimersByTimeAsync(0);
  expect(node()).toMatchObject({ status: 'idle', errorMessage: undefined });
});
