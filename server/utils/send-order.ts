import type { RequestInit, Response } from 'undici';
import { generationCancelled } from '../../shared/services/follow-task.ts';
import type { Upload } from '../../shared/services/provider-status.ts';
import { bodyInPieces } from './body-in-pieces.ts';

export interface ServiceRequest extends RequestInit {
  /** For an order, which may contain large files. */
  upload?: Upload;
}

/** Smaller orders are sent in a moment. */
const LARGE = 256 * 1024;
const SLOW_AFTER_MS = 3000;

/**
 * Sends an order in pieces, so that it can be cancelled as long as the service hasn't got all of it. After
 * that, the answer is awaited in any case, since the result has to be paid.
 */
export async function sendOrder(
  send: (request: RequestInit) => Promise<Response>,
  request: RequestInit,
  { cancelSignal, onSlow, onSent }: Upload,
): Promise<Response> {
  const { Headers, Response } = await import('undici');
  const encoded = new Response(request.body);
  const bytes = new Uint8Array(await encoded.arrayBuffer());
  if (cancelSignal?.aborted) throw generationCancelled();
  const headers = new Headers(request.headers);
  const type = encoded.headers.get('content-type');
  // The type of a form contains the boundary between its parts.
  if (type && !headers.has('content-type')) headers.set('content-type', type);
  if (bytes.length < LARGE) return send({ ...request, headers, body: bytes });

  const cancelling = new AbortController();
  const cancel = () => cancelling.abort();
  let isSlow = false;
  const timer = setTimeout(() => {
    isSlow = true;
    onSlow();
  }, SLOW_AFTER_MS);
  const end = () => {
    clearTimeout(timer);
    cancelSignal?.removeEventListener('abort', cancel);
  };
  const { length, ...body } = bodyInPieces(bytes, (isLast) => {
    // A request that was broken off may still read its body to the end.
    if (!isLast || cancelling.signal.aborted) return;
    end();
    if (isSlow) onSent();
  });
  headers.set('content-length', `${length}`);
  cancelSignal?.addEventListener('abort', cancel);
  const signals = [cancelling.signal, request.signal].filter((signal) => signal != null);
  try {
    return await send({ ...request, ...body, headers, signal: AbortSignal.any(signals) });
  } catch (error) {
    throw cancelling.signal.aborted ? generationCancelled() : error;
  } finally {
    end();
  }
}
