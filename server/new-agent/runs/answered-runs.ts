import type { SignInContext } from '../../services/providers/managed-account/account-service.ts';
import type { RunStore } from '../store/run-store.ts';
import { needsContinuation } from './live-run.ts';
import type { RunLoop } from './run-loop.ts';

const LOOK_EVERY_MS = 1000;

/**
 * Continues runs for which an earlier process received the last tool result but no longer took the
 * next step. The window doesn't send the result again, so nothing else would continue them. It
 * waits for the sign-in, which the shell passes on shortly after the start.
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
  return function continueAnsweredRuns() {
    const timer = setInterval(() => {
      const answered = runs
        .activeRuns()
        .filter((run) => run.status === 'waiting_for_tool_results' && needsContinuation(run));
      if (!answered.length) return clearInterval(timer);
      if (!heldSignIn().idToken) return;
      for (const run of answered) loop.scheduleAgentContinuation(run);
    }, LOOK_EVERY_MS).unref();
    return () => clearInterval(timer);
  };
}
