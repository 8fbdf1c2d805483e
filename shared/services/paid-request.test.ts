/*
 * Runs paidRequest and uploadInputs on fake timers, so that waits of minutes pass at once and
 * Date.now moves with them. The order tests let the send function fail in a chosen way, advance
 * the clock, and check how often it was called, what was told, or which error came out. The number
 * of waiting orders is kept per service name for the whole module, so an order still waiting when
 * its test ends would delay later ones of the same name.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Failure, type FailureDetails } from '../failure.ts';
import { sentenceOf } from '../failure-text.ts';
import { presentGenerationError } from '../generation-error.ts';
import { ANSWER_LOST, MAY_HAVE_BEEN_CHARGED, paidRequest, uploadInputs } from './paid-request.ts';
import type { ProviderStatusEvent } from './provider-status.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const MINUTE = 60_000;
/**
 * The failure carries no retryAfterMs, so the wait has to be read from this sentence: 12,000 ms is
 * written as 12s.
 */
const words = (ms: number) =>
  `Rate limit reached for images per min: Limit 5, Used 5. Please try again in ${ms / 1000}s.`;

/** A service that takes five orders a minute and makes each in half a minute. Some also count what they refuse. */
function startBusyService(countsRefusals: boolean, namedMs = 12_000) {
  let counted: number[] = [];
  let refused = 0;
  const order = async () => {
    const now = Date.now();
    // An order stops counting exactly one minute after it was made, so places come free one by
    // one, not all on the full minute.
    counted = counted.filter((at) => at > now - MINUTE);
    if (counted.length >= 5) {
      // Here an attempt that comes too early takes up a place itself and so delays the orders
      // behind it.
      if (countsRefusals) counted.push(now);
      refused += 1;
      throw new Failure(words(namedMs), { statusCode: 429 });
    }
    counted.push(now);
    await new Promise((done) => setTimeout(done, MINUTE / 2));
    return 'picture';
  };
  return { order, refusals: () => refused };
}

test.each([false, true])(
  'twenty orders at once all come from a service that takes five a minute (counts refusals: %s)',
  async (countsRefusals) => {
    const { order, refusals } = startBusyService(countsRefusals);
    const send = vi.fn(order);
    // Five orders are accepted and fifteen refused. The first of those waits 12 s, the next 24 s,
    // and the fifteenth 12 + 14 * 12 = 180 s.
    const all = Promise.all(Array.from({ length: 20 }, () => paidRequest('OpenAI', send)));
    // The clock is advanced before the result is awaited, so a rejection in between would
    // otherwise count as unhandled.
    all.catch(() => {});
    await vi.advanceTimersByTimeAsync(10 * MINUTE);
    expect(await all).toEqual(Array(20).fill('picture'));
    expect(send).toHaveBeenCalledTimes(20 + refusals());
    expect(refusals()).toBeLessThan(30);
  },
);

test('eighty orders at once all come from a service that takes five a minute, and asks for a minute', async () => {
  const { order } = startBusyService(false, MINUTE);
  // The last of the 75 refused orders first waits 60 + 74 * 12 = 948 s. That is more than
  // LONGEST_WAIT_MS, but only its own 60 s count towards the limit, not the time spent behind
  // others.
  const all = Promise.all(Array.from({ length: 80 }, () => paidRequest('Google', order)));
  all.catch(() => {});
  await vi.advanceTimersByTimeAsync(20 * MINUTE);
  expect(await all).toHaveLength(80);
});

test('orders that are cancelled while they wait hold up no other', async () => {
  const busy = new Failure('Sorry', { statusCode: 429, retryAfterMs: MINUTE });
  const cancelling = new AbortController();
  const cancelled = Array.from({ length: 20 }, () =>
    paidRequest('Kie', () => Promise.reject(busy), { cancelSignal: cancelling.signal }),
  );
  const ends = Promise.allSettled(cancelled);
  await vi.advanceTimersByTimeAsync(1000);
  cancelling.abort();
  expect((await ends).map(({ status }) => status)).toEqual(Array(20).fill('rejected'));

  // If the twenty cancelled orders were still counted, this one would wait 5 + 20 * 5 = 105 s
  // instead of 5 s.
  const soon = new Failure('Sorry', { statusCode: 429, retryAfterMs: 5000 });
  const send = vi.fn(async () => 'picture').mockRejectedValueOnce(soon);
  void paidRequest('Kie', send);
  await vi.advanceTimersByTimeAsync(5000);
  expect(send).toHaveBeenCalledTimes(2);
});

test('while an order is sent again, it says whether the service may have carried it out', async () => {
  const busy = { statusCode: 429, retryAfterMs: 5000 };
  const broken = { statusCode: 503, retryAfterMs: 5000 };
  // The 503 leaves open whether the order was carried out, so isOrdered stays true from then on,
  // even after the last 429.
  const answers = [busy, broken, busy].map((details) => new Failure('Sorry', details));
  const told: string[] = [];
  const order = paidRequest(
    'Runware',
    async ({ onSlow }) => {
      onSlow();
      if (answers.length > 0) throw answers.shift();
      return 'picture';
    },
    {
      isDoneOnce: true,
      // Running events are left out because they report isOrdered as true whatever came before.
      onStatus: ({ phase, isOrdered }) => phase !== 'running' && told.push(`${phase} ${isOrdered}`),
    },
  );
  // The three waits grow with each try: 5 + 10 + 15 = 30 s.
  await vi.advanceTimersByTimeAsync(MINUTE);
  expect(await order).toBe('picture');
  expect(told).toEqual([
    'uploading false',
    'queued false',
    'uploading false',
    'queued true',
    'uploading true',
    'queued true',
    'uploading true',
  ]);
});

test.each([
  {
    what: 'while inputs are uploaded, nothing is ordered',
    ms: 50,
    phases: ['uploading', 'running'],
  },
  { what: 'an order without inputs tells of no upload', ms: 0, phases: [] },
])('$what', async ({ ms, phases }) => {
  const told: unknown[] = [];
  const onStatus = ({ phase, isOrdered }: ProviderStatusEvent) => {
    expect(isOrdered).toBe(phase !== 'uploading');
    told.push(phase);
  };
  const upload = async () => {
    // Without this timer the upload settles in microtasks, ahead of even a timer of 0 ms.
    if (ms > 0) await new Promise((done) => setTimeout(done, ms));
  };
  const end = uploadInputs('Fal', { onStatus }, upload);
  await vi.advanceTimersByTimeAsync(ms);
  await end;
  expect(told).toEqual(phases);
});

test.each(['cancelled', 'refused'])(
  'an order that may have been carried out may still have to be paid when it is %s later',
  async (end) => {
    const cancelling = new AbortController();
    const answers = [{ statusCode: 503, retryAfterMs: 5000 }, { statusCode: 402 }];
    const order = paidRequest(
      'Runware',
      () => Promise.reject(new Failure('Sorry', answers.shift())),
      { isDoneOnce: true, cancelSignal: cancelling.signal },
    ).catch((error) => error);
    // The order is now waiting out the 5 s after its 503. It is either cancelled here or gets the
    // 402 on its second try, and in both cases the first failure is the one reported.
    await vi.advanceTimersByTimeAsync(1000);
    if (end === 'cancelled') cancelling.abort();
    await vi.advanceTimersByTimeAsync(MINUTE);
    expect(await order).toMatchObject({ statusCode: 503, code: ANSWER_LOST });
  },
);

// The long reason has 720 characters, more than LONGEST_REASON allows, so it must be shortened
// before the warning is added at its end.
test.each([
  ['a limit', 'Upstream returned 429 Too Many Requests'],
  ['a budget', 'Max budget of the upstream account'],
  ['a key', 'Invalid API key of the upstream account'],
  ['a long story', 'One long sentence '.repeat(40)],
])('who reads of %s behind the service is warned of a charge, too', async (_what, reason) => {
  const failed = new Failure(reason, { statusCode: 500 });
  const end = await paidRequest('OpenAI', () => Promise.reject(failed)).catch((error) => error);
  const known = { message: sentenceOf(end), statusCode: 500, providerId: 'openai' };
  const { message, action } = presentGenerationError(known);
  expect(message).toContain(MAY_HAVE_BEEN_CHARGED);
  // Advice to repeat the run would contradict the warning, since a second run could cost again.
  expect(`${message} ${action ?? ''}`).not.toMatch(/try again|retry/i);
});

test('a limit that lasts for hours ends the order, and says how long', async () => {
  const busy = new Failure('Sorry', { statusCode: 429, retryAfterMs: 119 * MINUTE });
  // The clock needn't move: 119 minutes exceed LONGEST_WAIT_MS, so the order fails without
  // waiting.
  const end = await paidRequest('Fal', () => Promise.reject(busy)).catch((error) => error);
  // The message of an Error is not enumerable, so the spread alone would lose it.
  expect(presentGenerationError({ ...end, message: end.message, providerId: 'fal' })).toMatchObject(
    {
      message: 'Fal takes no more orders from this account for 2 hours.',
      action: 'Retry then, or raise the limit in your Fal account.',
    },
  );
});

test.each<[what: string, error: FailureDetails, tries: number]>([
  ['a refusal that names a time', { statusCode: 429, retryAfterMs: 5000 }, 2],
  ['a free failure that names a time', { statusCode: 503, isFree: true, retryAfterMs: 5000 }, 2],
  ['a failure that may have cost', { statusCode: 503, retryAfterMs: 5000 }, 1],
  ['a refusal without a time', { statusCode: 429 }, 1],
  [
    'missing credit, whatever time is named',
    { statusCode: 429, retryAfterMs: 5000, providerError: { code: 'insufficient_quota' } },
    1,
  ],
])('%s', async (_what, error, tries) => {
  // Only the first call fails, so two calls mean that the order was repeated once.
  const send = vi.fn(async () => 'picture').mockRejectedValueOnce(new Failure('Sorry', error));
  const end = paidRequest('Fal', send).catch(() => {});
  await vi.advanceTimersByTimeAsync(MINUTE);
  await end;
  expect(send).toHaveBeenCalledTimes(tries);
});
