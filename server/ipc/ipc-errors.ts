import {
  browserSafeErrorMetadata,
  sanitizeUntrustedErrorMessage,
} from '../../shared/browser-safe-error.ts';
import type { IpcErrorRecord } from '../../shared/envelope.ts';
import { sentenceOf } from '../../shared/failure-text.ts';
import { fieldsOf, textOf } from '../../shared/fields.ts';
import { shortReason } from '../../shared/services/short-reason.ts';
import { extractProviderErrorMessage } from '../services/providers/failures.ts';

/** Turns any error into a record for the page, with a message for people. */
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
 * The provider's own error message. It is needed because the general message for a status can be wrong:
 * without credit, for example, it would say to wait a moment.
 */
function providerMessageOf(thrown: unknown) {
  const { error, providerError } = fieldsOf(fieldsOf(thrown).payload);
  const said = extractProviderErrorMessage(providerError) ?? (providerError ? error : undefined);
  return said
    ? sanitizeUntrustedErrorMessage(shortReason(textOf(said)), { fallback: '', managed: false }) ||
        undefined
    : undefined;
}
