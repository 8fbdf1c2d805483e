import type { AccountSession, ManagedProvider } from '../../shared/account-session.ts';

export interface PollingInputs {
  userId?: string;
  isAccountReady: boolean;
  provider?: ManagedProvider;
}

interface Dependencies {
  getIdToken(): Promise<string | null>;
  ensureManagedProvider(idToken: string): Promise<AccountSession>;
  /** Puts an answer into the session and returns the provider's state now held there. */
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
 * Asks for the managed model gateway until it is ready. There is one loop at a time: `update` starts
 * it anew when its inputs have changed by anything but its own answers.
 */
export function createManagedProviderPolling(dependencies: Dependencies) {
  let known = '';
  let stopLoop = () => {};

  function update(inputs: PollingInputs) {
    const now = keyOf(inputs);
    if (now === known) return;
    known = now;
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
        if (isStopped || !idToken) return;
        const answer = await dependencies.ensureManagedProvider(idToken);
        if (isStopped) return;
        // An answer that asks for patience must not start the loop again without a delay.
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
      known = '';
    },
  };
}

const keyOf = ({ userId, isAccountReady, provider }: PollingInputs) =>
  JSON.stringify([userId, isAccountReady, provider?.status, provider?.retryAfterMs]);
