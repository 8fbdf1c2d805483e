import { Failure } from '../../../shared/failure.ts';
import { fieldsOf, textOf } from '../../../shared/fields.ts';
import { isProviderKeyName } from '../../app-locals.ts';
import type { GenerationSettings } from './provider.ts';

/** "INVALID_ARGUMENT" tells a user nothing that the sentence beside it doesn't. */
const isMachineReadableProviderCode = (text: string) => /^[a-z_]{1,40}$/i.test(text);

/** What a provider's own error says, as one text. */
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
  const { message, statusCode, providerError } = fieldsOf(error);
  const text = textOf(message);
  if (text && Number.isInteger(statusCode)) return text;
  return extractProviderErrorMessage(providerError) ?? (text || fallback);
}

/** For the refusal of a model that its service has ended. `living` names one that it still runs. */
export const modelEnded = (service: string, living = 'another one', cause?: unknown) =>
  new Failure(`${service} no longer runs this model. Choose ${living} instead.`, {
    statusCode: 410,
    cause,
  });

/** Takes the credentials out of everything that is logged, answered or stored about a run. */
export function createKeyRemover(settings: GenerationSettings, credential?: string) {
  const keys = Object.entries(settings).map(([name, value]) => isProviderKeyName(name) && value);
  // A few letters would be found in every other word.
  const secrets = [credential, ...keys]
    .map((key) => (key || '').trim())
    .filter((key) => key.length > 5);
  const removeFrom = (text: string) =>
    secrets.reduce((rest, secret) => rest.replaceAll(secret, '[redacted]'), text);

  return {
    fromText: removeFrom,
    /** A copy as plain data; nothing for a value that has no such copy. */
    fromValue(value: unknown): unknown {
      if (value === undefined || value === null) return undefined;
      try {
        // A credential that is JSON itself is written otherwise within JSON.
        return JSON.parse(removeFrom(JSON.stringify(value)), (_, inner) =>
          typeof inner === 'string' ? removeFrom(inner) : inner,
        );
      } catch {
        return undefined;
      }
    },
  };
}

/** An error's text for the log. Its other fields may hold the request, and with it the credentials. */
export function describeForLog(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  const cause = error.cause ? `\nCaused by: ${describeForLog(error.cause)}` : '';
  return `${error.stack ?? error.message}${cause}`;
}
