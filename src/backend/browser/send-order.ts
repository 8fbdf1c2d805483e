import type { GatewayOrder } from '../../../shared/managed-media/options.ts';
import { generationCancelled } from '../../../shared/services/follow-task.ts';
import type { Upload } from '../../../shared/services/provider-status.ts';

const SLOW_AFTER_MS = 3000;
/** Smaller orders are sent in a moment. */
const LARGE = 256 * 1024;

export const isLarge = ({ body }: RequestInit) =>
  (typeof body === 'string' ? body.length : body instanceof ArrayBuffer ? body.byteLength : 0) >
  LARGE;

/**
 * Sends an order, which can be cancelled as long as the service hasn't got all of it. `fetch` doesn't tell
 * when that is so.
 */
export function sendOrder(
  url: string,
  { method = 'POST', headers, body }: GatewayOrder,
  { cancelSignal, onSlow, onSent }: Upload,
) {
  return new Promise<Response>((answer, fail) => {
    const request = new XMLHttpRequest();
    request.open(method, url);
    request.responseType = 'blob';
    for (const [name, value] of new Headers(headers)) request.setRequestHeader(name, value);

    const cancel = () => request.abort();
    let isSlow = false;
    const timer = setTimeout(() => {
      isSlow = true;
      onSlow();
    }, SLOW_AFTER_MS);
    const endUpload = () => {
      clearTimeout(timer);
      cancelSignal?.removeEventListener('abort', cancel);
    };
    request.upload.onload = () => {
      endUpload();
      if (isSlow) onSent();
    };
    request.onloadend = endUpload;
    request.onabort = () => fail(generationCancelled());
    request.onerror = () => fail(new TypeError('Failed to fetch'));
    request.onload = () => {
      const { status, statusText, response } = request;
      const isEmpty = [204, 205, 304].includes(status);
      const said = { status, statusText, headers: readHeaders(request.getAllResponseHeaders()) };
      answer(new Response(isEmpty ? null : (response as Blob), said));
    };
    if (cancelSignal?.aborted) return fail(generationCancelled());
    cancelSignal?.addEventListener('abort', cancel);
    request.send(body as XMLHttpRequestBodyInit);
  });
}

const readHeaders = (text: string) =>
  text
    .trim()
    .split(/\r?\n/)
    .filter(Boolean)
    .map((line): [string, string] => {
      const end = line.indexOf(':');
      return [line.slice(0, end), line.slice(end + 1).trim()];
    });
