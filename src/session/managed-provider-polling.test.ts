/*
 * Runs the polling on a fake clock and compares the moments at which it asks for the provider. The
 * poll helper plays the session: it feeds each answer back through update, which must not restart
 * the loop.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ManagedProvider } from '../../shared/account-session.ts';
import { createManagedProviderPolling } from './managed-provider-polling.ts';

// The fake clock also drives Date.now, so the measured times are exact.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function poll(first: ManagedProvider, answers: (ManagedProvider | Error)[]) {
  const startedAt = Date.now();
  const askedAt: number[] = [];
  const polling = createManagedProviderPolling({
    getIdToken: async () => 'token',
    async ensureManagedProvider() {
      askedAt.push(Date.now() - startedAt);
      // When the prepared answers are used up, the provider is ready, which ends the loop.
      const managedProvider = answers.shift() ?? { status: 'ready' };
      if (managedProvider instanceof Error) throw managedProvider;
      return { managedProvider };
    },
    accept: ({ managedProvider }) => {
      // If the polling took its own answer for a change, a repairing provider would be asked again
      // at once and not after 2000 milliseconds.
      polling.update({ userId: 'mira', isAccountReady: true, provider: managedProvider });
      return managedProvider;
    },
  });
  polling.update({ userId: 'mira', isAccountReady: true, provider: first });
  return { askedAt, polling };
}

const unavailable = (retryAfterMs?: number) =>
  ({ status: 'temporarily_unavailable', retryAfterMs }) as const;

// A wait of 200 is raised to 1000, one of 120,000 is cut to 30,000, and a missing one becomes
// 5000. Times add up: waits of 2000 and 3000 give 2000 and 5000.
test.each([
  { first: unavailable(200), answers: [], times: [1000] },
  { first: unavailable(120_000), answers: [], times: [30_000] },
  { first: unavailable(), answers: [], times: [5000] },
  { first: { status: 'provisioning' } as const, answers: [], times: [0] },
  {
    first: { status: 'provisioning' } as const,
    answers: [{ status: 'repairing', retryAfterMs: 2000 } as const, unavailable(3000)],
    times: [0, 2000, 5000],
  },
  { first: { status: 'repairing' } as const, answers: [new Error('busy')], times: [0, 5000] },
  { first: { status: 'ready' } as const, answers: [], times: [] },
  { first: { status: 'reauthentication_required' } as const, answers: [], times: [] },
])(
  '$first.status, after $first.retryAfterMs: asks at $times',
  async ({ first, answers, times }) => {
    vi.spyOn(console, 'error').mockImplementation(() => {});
    // Copied because poll removes the answers from its array.
    const { askedAt } = poll(first, [...answers]);
    // Four times the longest wait, so a surplus request would show up.
    await vi.advanceTimersByTimeAsync(120_000);
    expect(askedAt).toEqual(times);
  },
);

test('nobody is asked for a user who has gone', async () => {
  const { askedAt, polling } = poll(unavailable(), []);
  polling.update({ isAccountReady: false });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(askedAt).toEqual([]);
});
