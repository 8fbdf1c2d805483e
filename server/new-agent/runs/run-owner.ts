import { Failure } from '../../../shared/failure.ts';
import { textOf } from '../../../shared/fields.ts';
import type { SignInContext } from '../../services/providers/managed-account/account-service.ts';
import { readTokenClaims } from '../../utils/token-claims.ts';
import type { AgentRunRecord } from '../store/run-record.ts';

/** The event with the account that started the run. It exists after the first step was allowed. */
export const ownerOf = ({ events }: AgentRunRecord) =>
  events.find((event) => event.type === 'generation_owner');

export const subjectOf = (idToken: string | undefined) => textOf(readTokenClaims(idToken).sub);

/**
 * The sign-in for the run's next step. The one from its start is valid for an hour, but a run may
 * wait overnight, so the shell's renewed one is used then.
 */
export function signInOf({ modelOptions }: AgentRunRecord, held: SignInContext): SignInContext {
  const { idToken, timezone } = modelOptions;
  const own = readTokenClaims(idToken);
  const renewed = readTokenClaims(held.idToken);
  const isRenewed = !idToken || (renewed.sub === own.sub && Number(renewed.exp) > Number(own.exp));
  return isRenewed && held.idToken
    ? { ...held, timezone: timezone || held.timezone }
    : { idToken, timezone };
}

/**
 * Throws unless the caller is the account that started the run, for both the account service and
 * the gateway.
 */
export function requireOwner(run: AgentRunRecord, caller: { subject: string; userId?: string }) {
  const owner = ownerOf(run);
  if (!owner || !caller.subject || owner.subject !== caller.subject) {
    throw new Failure(
      'Sign in to the account that started this run. Older runs without owner evidence cannot be resumed automatically.',
      { statusCode: 403 },
    );
  }
  if (caller.userId !== undefined && owner.userId !== caller.userId) {
    throw new Failure('The managed account does not match this run.', { statusCode: 403 });
  }
}
