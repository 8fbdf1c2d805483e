import { Failure } from '../../../shared/failure.ts';
import { sentenceOf, systemCodeOf } from '../../../shared/failure-text.ts';
import { fieldsOf, textOf } from '../../../shared/fields.ts';
import { withoutAccountNames } from '../../../shared/services/account-names.ts';
import { isProviderKeyName } from '../../app-locals.ts';
import type { BackendSettings } from './provider.ts';

/** Whether a text is only a code, such as "INVALID_ARGUMENT", which adds nothing for the user. */
const isMachineReadableProviderCode = (text: string) => /^[a-z_]{1,40}$/i.test(text);

/** The texts of a provider's error as one message. */
export function extractProviderErrorMessage(payload: unknown) {
  const outer = fieldsOf(payload);
  const inner = outer.error && typeof outer.error === 'object' ? fieldsOf(outer.error) : outer;
  const texts = [inner.message, inner.code, inner.status, outer.message].map(textOf);
  const [primary = '', ...others] = texts.filter(Boolean);
  const further = others.filter(
    (text) => !isMachineReadableProviderCode(text) && !primary.includes(text),
  );
  return [primary, ...new Set(further)].join(' ') || undefined;
}

export function getUserFacingGenerationError(error: unknown, fallback: string) {
  // The system's own message, such as "ENOSPC: no space left on device", doesn't help the person.
  if (!(error instanceof Failure) && systemCodeOf(error)) return sentenceOf(error);
  const { message, statusCode, providerError } = fieldsOf(error);
  const text = textOf(message);
  if (text && Number.isInteger(statusCode)) return text;
  return extractProviderErrorMessage(providerError) ?? (text || fallback);
}

/** The error for a model that its provider no longer offers. */
export const modelEnded = (service: string, replacement = 'another one', cause?: unknown) =>
  new Failure(`${service} no longer runs this model. Choose ${replacement} instead.`, {
    statusCode: 410,
    cause,
  });

/** Removes credentials and the names of accounts from everything about a run that is logged, returned or stored. */
export function createKeyRemover(settings: BackendSettings, credential?: string) {
  const keys = Object.entries(settings).map(([name, value]) => isProviderKeyName(name) && value);
  // Very short values are left alone, since they would be found in ordinary words.
  const secrets = [credential, ...keys]
    .map((key) => (key || '').trim())
    .filter((key) => key.length > 5);
  const removeKeys = (text: string) =>
    secrets.reduce((rest, secret) => rest.replaceAll(secret, '[redacted]'), text);
  const removeFrom = (text: string) => withoutAccountNames(removeKeys(text));

  return {
    fromText: removeFrom,
    /** A copy of the value as plain data; undefined when it can't be copied. */
    fromValue<Value>(value: Value): Value | undefined {
      if (value === undefined || value === null) return undefined;
      try {
        // Replace within the texts again, since a credential that is itself JSON is escaped in the
        // outer JSON.
        return JSON.parse(removeKeys(JSON.stringify(value)), (_, inner) =>
          typeof inner === 'string' ? removeFrom(inner) : inner,
        );
      } catch {
        return undefined;
      }
    },
  };
}

/**
 * The text of an error for the log. Its other fields may contain the request with the credentials.
 */
export function describeForLog(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  const cause = error.cause ? `\nCaused by: ${describeForLog(error.cause)}` : '';
  return `${error.stack ?? error.message}${cause}`;
}
