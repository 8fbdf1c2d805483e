/*
 * Turns an error into a message for people by trying causes in turn, where the first match wins.
 * The specific causes come first, and what remains is explained by the gateway's list or
 * sanitized.
 */
import {
  isAllowanceUsedUp,
  sanitizeUntrustedErrorMessage,
} from '../../../shared/browser-safe-error.ts';
import { messageOf } from '../../../shared/failure.ts';
import { fieldsOf, textOf } from '../../../shared/fields.ts';
import { explainGatewayError } from '../../../shared/gateway-causes.ts';

/**
 * Matches a message that holds nothing but the status, such as "Managed model request failed
 * (404)". It is treated as empty below, so that the fallback can take its place.
 */
const WORDLESS = /^Managed model request failed \(\d+\)$/;
const RETRY = 'Retry the turn; your canvas changes are preserved.';

const AGENT_IS_OFF =
  'The agent was switched off in the settings, under Account. Your canvas changes are preserved.';

/** The message that people see for an error of a managed model. */
export function managedModelErrorMessage(error: unknown) {
  const message = messageOf(error) || 'Managed model request failed';
  const { data, cause, statusCode: status, code } = fieldsOf(error);
  const statusCode = typeof status === 'number' ? status : 0;
  if (code === 'AGENT_DATA_CONSENT_REQUIRED') return AGENT_IS_OFF;
  // The type may sit on the error itself or on the error it wraps.
  const type = textOf(fieldsOf(data).type) || textOf(fieldsOf(fieldsOf(cause).data).type);
  // This has to precede the check for 429. A used-up allowance reported with that status would
  // otherwise tell people to wait a minute, which wouldn't help.
  if (type.toLowerCase() === 'budget_exceeded' || isAllowanceUsedUp(message, statusCode)) {
    return 'Monthly Agent allowance reached. Please wait until your usage resets, then try again.';
  }
  if (statusCode === 429 || /rate limit|too many requests/i.test(message)) {
    return 'Agent burst limit reached. Wait a minute, then continue this turn.';
  }
  if (/fetch failed|network|econnreset|enotfound|socket|service unavailable/i.test(message)) {
    return `Managed model connection failed. ${RETRY}`;
  }
  // The gateway's explanation gets the full message, so a known cause is still explained for a
  // status of 500 or more, whose words are blanked afterwards.
  return (
    explainGatewayError(message) ??
    // The words of a failed server are meant for those who run it, and a bare number for nobody.
    sanitizeUntrustedErrorMessage(statusCode >= 500 || WORDLESS.test(message) ? '' : message, {
      statusCode,
      fallback: `Managed model request failed. ${RETRY}`,
    })
  );
}
