import {
  browserSafeErrorMetadata,
  sanitizeUntrustedErrorMessage,
} from '../../shared/browser-safe-error.ts';
import type { IpcErrorRecord } from '../../shared/envelope.ts';
import { sentenceOf } from '../../shared/failure-text.ts';
import { fieldsOf } from '../../shared/fields.ts';
import { extractProviderErrorMessage } from '../services/providers/failures.ts';

/** The record of any failure, with its own sentence. */
export function normalizeIpcError(channel: string, thrown: unknown): IpcErrorRecord {
  const { code, statusCode } = (thrown ?? {}) as Record<string, unknown>;
  return {
    ok: false,
    channel,
    code: typeof code === 'string' ? code : 'INTERNAL_ERROR',
    statusCode: Number.isFinite(statusCode) ? (statusCode as number) : 500,
    message: sentenceOf(thrown || 'Unknown IPC error'),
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
