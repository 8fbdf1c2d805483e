import { browserAccount } from './account.ts';

/**
 * The uses that were taken off an allowance and have no result yet, so that a page that goes doesn't cost
 * anybody a use.
 */
const prefix = () =>
  `morlavex.reservation:${encodeURIComponent(browserAccount().current()?.id ?? '')}:`;

/** Held by the page that works on it, and free when that page has gone. */
const lockOf = (reservationId: string) => `morlavex.reservation:${reservationId}`;

/** The work answers or throws; what it throws has brought nothing. */
export async function keepReserved<Result>(
  reservationId: string,
  work: () => Promise<Result>,
  release: (reservationId: string) => Promise<boolean>,
) {
  const key = prefix() + reservationId;
  try {
    localStorage.setItem(key, '');
  } catch {
    // The work itself goes on without this.
  }
  return navigator.locks.request(lockOf(reservationId), async () => {
    try {
      const result = await work();
      localStorage.removeItem(key);
      return result;
    } catch (error) {
      if (await release(reservationId)) localStorage.removeItem(key);
      throw error;
    }
  });
}

/** Gives back what nobody works with any more. */
export async function releaseLeft(release: (reservationId: string) => Promise<boolean>) {
  for (const key of Object.keys(localStorage).filter((key) => key.startsWith(prefix()))) {
    const reservationId = key.slice(prefix().length);
    await navigator.locks.request(lockOf(reservationId), { ifAvailable: true }, async (lock) => {
      if (lock && (await release(reservationId))) localStorage.removeItem(key);
    });
  }
}
