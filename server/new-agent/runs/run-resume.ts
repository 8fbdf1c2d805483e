import { Failure } from '../../../shared/failure.ts';
import { textOf } from '../../../shared/fields.ts';
import type {
  repairManagedProviderCredentials,
  requireAgentDataConsent,
} from '../../services/providers/managed-provider-credentials.ts';
import type { RunStore } from '../store/run-store.ts';
import { liveRunOf } from './live-run.ts';
import type { RunLoop } from './run-loop.ts';
import { requireOwner, subjectOf } from './run-owner.ts';

/**
 * Resumes a run that an earlier process left waiting for generations, if the same account is signed
 * in. A run that waits for tool results only gets the new sign-in, which nothing else provides when
 * there is no shell.
 */
export function createRunResume(parts: {
  runs: RunStore;
  loop: RunLoop;
  requireAgentDataConsent: typeof requireAgentDataConsent;
  repairManagedProviderCredentials: typeof repairManagedProviderCredentials;
}) {
  return async function resumeNewAgentGenerationRun(
    runId: string,
    given: { idToken?: unknown; timezone?: unknown },
  ) {
    const run = parts.runs.getRun(runId);
    if (!run) throw new Failure('Run not found', { statusCode: 404 });
    const isWaiting = () => run.status === 'waiting_for_generation';
    const isLackingSignIn = () =>
      run.status === 'waiting_for_tool_results' && !run.modelOptions.idToken;
    const answer = (resumed: boolean) => ({ ok: true, status: run.status, resumed });
    if (!isWaiting() && !isLackingSignIn()) return answer(false);

    const idToken = textOf(given.idToken);
    if (!idToken) {
      throw new Failure('Sign in to resume this generation wait.', { statusCode: 401 });
    }
    const timezone = textOf(given.timezone) || run.modelOptions.timezone;
    const signIn = { idToken, timezone };
    await parts.requireAgentDataConsent(signIn);
    const subject = subjectOf(idToken);
    requireOwner(run, { subject });
    if (!liveRunOf(run).agentLoopActive) {
      const account = await parts.repairManagedProviderCredentials({ scope: 'chat', ...signIn });
      requireOwner(run, { subject, userId: account.userId });
    }
    // The run may have been stopped during the requests.
    if (!isWaiting() && !isLackingSignIn()) return answer(false);
    run.modelOptions = { ...run.modelOptions, ...signIn };
    parts.runs.saveRunRecord(run);
    if (!isWaiting()) return answer(false);
    parts.loop.scheduleAgentContinuation(run);
    return answer(true);
  };
}
