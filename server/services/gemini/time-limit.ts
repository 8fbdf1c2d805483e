import { Failure } from '../../../shared/failure.ts';
import type { OnProviderStatus } from '../provider-adapter.ts';

/** The backend ends its requests after 25 minutes, and the result has to be saved as well. */
const LONGEST_GENERATION_MS = 23 * 60_000;
export const LONGEST_RECOVERY_MS = 10 * 60_000;
const LONGEST_READ_MS = 60_000;

/** What every step of one operation works with. */
export interface GoogleCall {
  apiKey: string;
  /** Ends all requests and pauses of the operation. */
  deadline: AbortSignal;
  onStatus?: OnProviderStatus;
}

export async function withinTimeLimit<Result>(
  work: (deadline: AbortSignal) => Promise<Result>,
  limitMs = LONGEST_GENERATION_MS,
) {
  const deadline = AbortSignal.timeout(limitMs);
  try {
    return await work(deadline);
  } catch (cause) {
    if (deadline.aborted && !(cause instanceof Failure))
      throw new Failure('Waiting for Google timed out', { cause });
    throw cause;
  }
}

/** For questions that Google answers at once. */
export const soonWithin = (deadline: AbortSignal) =>
  AbortSignal.any([deadline, AbortSignal.timeout(LONGEST_READ_MS)]);
