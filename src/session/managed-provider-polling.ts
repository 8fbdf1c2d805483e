/*
 * Keeps asking for a provider that is still being prepared, with one loop at a time. The inputs
 * are reduced to a key, and update replaces the loop only if that key differs from the last one.
 * Each answer goes to accept, and the state that returns decides whether and when to ask again.
 */
import type { AccountSession, ManagedProvider } from '../../shared/account-session.ts';

interface PollingInputs {
  userId?: string;
  isAccountReady: boolean;
  provider?: ManagedProvider;
}

interface Dependencies {
  getIdToken(): Promise<string | null>;
  ensureManagedProvider(idToken: string): Promise<AccountSession>;
  /** Stores an answer in the session and returns the provider's new state. */
  accept(answer: AccountSession): ManagedProvider | undefined;
}

const UNSETTLED = new Set<string | undefined>([
  'provisioning',
  'repairing',
  'temporarily_unavailable',
]);
const USUAL_DELAY = 5000;

export const retryDelay = ({ retryAfterMs }: Partial<ManagedProvider> = {}) =>
  typeof retryAfterMs === 'number' && Number.isFinite(retryAfterMs)
    ? Math.min(Math.max(retryAfterMs, 1000), 30_000)
    : USUAL_DELAY;

/**
 * Asks for the account's own models until they are ready. `update` restarts this when its inputs have
 * changed, except by its own answers.
 */
export function createManagedProviderPolling(dependencies: Dependencies) {
  // Key of the inputs last acted on. The empty string equals no key, so the first update takes
  // effect.
  let known = '';
  let stopLoop = () => {};

  function update(inputs: PollingInputs) {
    const now = keyOf(inputs);
    if (now === known) return;
    known = now;
    // Comes before the checks, so that a user who has gone or a settled provider also ends the old
    // loop.
    stopLoop();
    const { provider, userId, isAccountReady } = inputs;
    if (!provider || !UNSETTLED.has(provider.status) || !userId || !isAccountReady) return;
    stopLoop = startLoop(inputs, provider);
  }

  function startLoop(inputs: PollingInputs, first: ManagedProvider) {
    let isStopped = false;
    let timer: ReturnType<typeof setTimeout> | undefined;

    async function ask() {
      let delay = USUAL_DELAY;
      try {
        const idToken = await dependencies.getIdToken();
        // Stopping can't cancel a call under way, so the flag is checked after each wait. Without
        // a token the loop ends, and only changed inputs start another.
        if (isStopped || !idToken) return;
        const answer = await dependencies.ensureManagedProvider(idToken);
        if (isStopped) return;
        // Stored first, so that this answer doesn't restart the loop without a delay.
        known = keyOf({ ...inputs, provider: answer.managedProvider });
        const provider = dependencies.accept(answer);
        if (!provider || !UNSETTLED.has(provider.status)) return;
        delay = retryDelay(provider);
      } catch (failure) {
        if (isStopped) return;
        console.error('Failed to prepare managed provider:', failure);
      }
      timer = setTimeout(ask, delay);
    }

    // An unavailable service gets its pause first. The other unsettled states are asked about at
    // once.
    if (first.status === 'temporarily_unavailable') timer = setTimeout(ask, retryDelay(first));
    else ask();
    return () => {
      isStopped = true;
      clearTimeout(timer);
    };
  }

  return {
    update,
    stop() {
      stopLoop();
      // Lets the same inputs start the polling again after a stop.
      known = '';
    },
  };
}

/**
 * Only these four values count as a change, for example mira, true, repairing and 2000. Other
 * provider fields don't restart the loop.
 */
const keyOf = ({ userId, isAccountReady, provider }: PollingInputs) =>
  JSON.stringify([userId, isAccountReady, provider?.status, provider?.retryAfterMs]);
