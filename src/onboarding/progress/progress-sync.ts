import type { Failure } from '../../../shared/failure.ts';
import type { OnboardingProgressUpdate } from './tutorial-record.ts';

const FIRST_PAUSE_MS = 5000;
const LONGEST_PAUSE_MS = 60_000;
const MOST_DOUBLED = 4;

/**
 * Status codes that mean the same update would be rejected again. It is dropped, so that later ones
 * don't wait.
 */
const REFUSED_FOR_GOOD = [400, 409, 422];

interface Sync {
  /** Sends an update. The answer holds all progress that the account service knows. */
  send(update: OnboardingProgressUpdate): Promise<Record<string, unknown>>;
  onAnswer(update: OnboardingProgressUpdate, onboarding: unknown): void;
  onRefused(update: OnboardingProgressUpdate): void;
}

/**
 * Sends the progress to the account service, one update after the other. A failed one is repeated until
 * it arrives.
 */
export function createProgressSync({ send, onAnswer, onRefused }: Sync) {
  let isOff = false;
  let retries = 0;
  let retry: ReturnType<typeof setTimeout> | undefined;
  let inFlight: string | undefined;
  let wanted: { accountId: string; update: OnboardingProgressUpdate } | undefined;

  const isWanted = (accountId: string, { id }: OnboardingProgressUpdate) =>
    wanted?.accountId === accountId && wanted.update.id === id;

  async function run() {
    if (!wanted || isOff || inFlight === wanted.update.id) return;
    const { accountId, update } = wanted;
    inFlight = update.id;
    try {
      const answer = await send(update);
      if (isWanted(accountId, update)) onAnswer(update, answer.onboarding);
    } catch (error) {
      if (isWanted(accountId, update)) handleFailure(update, error as Failure);
    } finally {
      if (inFlight === update.id) inFlight = undefined;
    }
  }

  function handleFailure(update: OnboardingProgressUpdate, error: Failure) {
    const { statusCode = 0 } = error;
    if (statusCode === 404) {
      isOff = true;
      console.warn(
        'Onboarding sync is unavailable on this backend revision. Progress remains saved locally.',
      );
      return;
    }
    if (REFUSED_FOR_GOOD.includes(statusCode)) {
      console.warn('Onboarding progress was refused and is set aside:', update, error);
      onRefused(update);
      return;
    }
    const pause = Math.min(LONGEST_PAUSE_MS, FIRST_PAUSE_MS * 2 ** Math.min(retries, MOST_DOUBLED));
    console.warn(`Onboarding progress will retry in ${Math.round(pause / 1000)}s:`, error);
    retry = setTimeout(() => {
      retries += 1;
      void run();
    }, pause);
  }

  return {
    /** Called with the oldest unsent update of the signed-in account, whenever that changes. */
    follow(accountId: string | undefined, update: OnboardingProgressUpdate | undefined) {
      if (wanted && update && accountId && isWanted(accountId, update)) return;
      clearTimeout(retry);
      wanted = accountId && update ? { accountId, update } : undefined;
      void run();
    },
  };
}
