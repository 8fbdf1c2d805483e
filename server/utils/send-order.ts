import type { RequestInit, Response } from 'undici';
import { generationCancelled } from '../../shared/services/follow-task.ts';
import type { Upload } from '../../shared/services/provider-status.ts';
import { LARGE_ORDER, watchUpload } from '../../shared/services/watch-upload.ts';
import { bodyInPieces } from './body-in-pieces.ts';

export interface ServiceRequest extends RequestInit {
  /** For an order, which may contain large files. */
  upload?: Upload;
}

/**
 * Sends an order in pieces, so that it can be cancelled as long as the service hasn't got all of it. After
 * that, the answer is awaited in any case, since the result has to be paid.
 */
export async function sendOrder(
  send: (request: RequestInit) => Promise<Response>,
  request: RequestInit,
  upload: Upload,
): Promise<Response> {
  const { Headers, Response } = await import('undici');
  const encoded = new Response(request.body);
  const bytes = new Uint8Array(await encoded.arrayBuffer());
  if (upload.cancelSignal?.aborted) throw generationCancelled();
  const headers = new Headers(request.headers);
  const type = encoded.headers.get('content-type');
  // The type of a form contains the boundary between its parts.
  if (type && !headers.has('content-type')) headers.set('content-type', type);
  if (bytes.length < LARGE_ORDER) return send({ ...request, headers, body: bytes });

  const cancelling = new AbortController();
  const watch = watchUpload(upload, () => cancelling.abort());
  const { length, ...body } = bodyInPieces(bytes, (isLast) => {
    // A request that was broken off may still read its body to the end.
    if (isLast && !cancelling.signal.aborted) watch.end();
  });
  headers.set('content-length', `${length}`);
  const signals = [cancelling.signal, request.signal].filter((signal) => signal != null);
  try {
    return await send({ ...request, ...body, headers, signal: AbortSignal.any(signals) });
  } catch (error) {
    throw cancelling.signal.aborted ? generationCancelled() : error;
  } finally {
    watch.stop();
  }
}
