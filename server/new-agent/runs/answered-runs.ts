import type { SignInContext } from '../../services/providers/managed-provider-credentials.ts';
import type { RunStore } from '../store/run-store.ts';
import { isLeftToUs } from './live-run.ts';
import type { RunLoop } from './run-loop.ts';

const LOOK_EVERY_MS = 1000;

/**
 * An earlier process may have ended between taking the last result and going on. The window knows that
 * its result arrived, so nobody else moves such a run on. That takes a sign-in, which the shell brings
 * in a moment.
 */
export function createAnsweredRuns({
  runs,
  loop,
  heldSignIn,
}: {
  runs: Pick<RunStore, 'activeRuns'>;
  loop: RunLoop;
  heldSignIn(): SignInContext;
}) {
  return function takeUpAnsweredRuns() {
    const timer = setInterval(() => {
      const answered = runs
        .activeRuns()
        .filter((run) => run.status === 'waiting_for_tool_results' && isLeftToUs(run));
      if (!answered.length) return clearInterval(timer);
      if (!heldSignIn().idToken) return;
      for (const run of answered) loop.scheduleAgentContinuation(run);
    }, LOOK_EVERY_MS).unref();
    return () => clearInterval(timer);
  };
}
