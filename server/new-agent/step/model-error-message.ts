import { sanitizeUntrustedErrorMessage } from '../../../shared/browser-safe-error.ts';
import { messageOf } from '../../../shared/failure.ts';
import { fieldsOf, textOf } from '../../../shared/fields.ts';

const RETRY = 'Retry the turn; your canvas changes are preserved.';

const AGENT_IS_OFF =
  'The agent was switched off in the settings, under Account. Your canvas changes are preserved.';

/** The message that people see for an error of a managed model. */
export function managedModelErrorMessage(error: unknown) {
  const message = messageOf(error) || 'Managed model request failed';
  const { data, cause, statusCode, code } = fieldsOf(error);
  if (code === 'AGENT_DATA_CONSENT_REQUIRED') return AGENT_IS_OFF;
  const type = textOf(fieldsOf(data).type) || textOf(fieldsOf(fieldsOf(cause).data).type);
  if (
    type.toLowerCase() === 'budget_exceeded' ||
    /budget has been exceeded|max budget/i.test(message)
  ) {
    return 'Monthly Agent allowance reached. Please wait until your usage resets, then try again.';
  }
  if (statusCode === 429 || /rate limit|too many requests/i.test(message)) {
    return 'Agent burst limit reached. Wait a minute, then continue this turn.';
  }
  if (/fetch failed|network|econnreset|enotfound|socket|service unavailable/i.test(message)) {
    return `Managed model connection failed. ${RETRY}`;
  }
  return sanitizeUntrustedErrorMessage(message, {
    statusCode: typeof statusCode === 'number' ? statusCode : 0,
    fallback: `Managed model request failed. ${RETRY}`,
  });
}
