import {
  browserSafeErrorMetadata,
  sanitizeUntrustedErrorMessage,
} from '../../shared/browser-safe-error.ts';
import type { IpcErrorRecord } from '../../shared/envelope.ts';
import { fieldsOf } from '../../shared/fields.ts';
import { FAL_NEEDS_ADMIN_KEY } from '../../shared/provider-keys.ts';
import { extractProviderErrorMessage } from '../services/providers/failures.ts';

/** Sentences of our own that tell the user more than the one for their status would. */
const ownSentences = new Set([
  'Sign in to access projects',
  'Sign in to improve prompts',
  FAL_NEEDS_ADMIN_KEY,
]);

/** The record of any failure, with words fit to show. */
export function normalizeIpcError(channel: string, thrown: unknown): IpcErrorRecord {
  const { code, statusCode, managed } = (thrown ?? {}) as Record<string, unknown>;
  const status = Number.isFinite(statusCode) ? (statusCode as number) : 500;
  const reason = thrown instanceof Error ? thrown.message : thrown || 'Unknown IPC error';
  return {
    ok: false,
    channel,
    code: typeof code === 'string' ? code : 'INTERNAL_ERROR',
    statusCode: status,
    message:
      typeof reason === 'string' && ownSentences.has(reason)
        ? reason
        : sanitizeUntrustedErrorMessage(reason, {
            statusCode: status,
            fallback: 'The request could not be completed.',
            managed: managed !== false,
          }),
    details: { ...browserSafeErrorMetadata(thrown), providerMessage: providerMessageOf(thrown) },
    timestamp: new Date().toISOString(),
  };
}

/**
 * What a provider itself says of a refusal. The sentence for its status alone would tell somebody
 * without credit to wait a moment.
 */
function providerMessageOf(thrown: unknown) {
  const { error, providerError } = fieldsOf(fieldsOf(thrown).payload);
  const said = extractProviderErrorMessage(providerError) ?? (providerError ? error : undefined);
  return said
    ? sanitizeUntrustedErrorMessage(said, { fallback: '', managed: false }) || undefined
    : undefined;
}
