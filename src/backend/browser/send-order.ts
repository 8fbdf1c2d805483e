/*
 * Sends an order with `XMLHttpRequest` but answers with a `Response`, as `fetch` would. The
 * request's upload events tell the watch when the body has gone out, and the watch in turn can
 * abort the request. One promise is settled by whichever of the request's events comes first.
 */
import type { GatewayOrder } from '../../../shared/managed-media/options.ts';
import { generationCancelled } from '../../../shared/services/follow-task.ts';
import type { Upload } from '../../../shared/services/provider-status.ts';
import { LARGE_ORDER, watchUpload } from '../../../shared/services/watch-upload.ts';

/**
 * Counts characters in a string and bytes in an `ArrayBuffer`. Another kind of body, such as a
 * `Blob`, counts as 0 and is never large.
 */
export const isLarge = ({ body }: RequestInit) =>
  (typeof body === 'string' ? body.length : body instanceof ArrayBuffer ? body.byteLength : 0) >
  LARGE_ORDER;

/**
 * Sends an order, which can be cancelled as long as the service hasn't got all of it. `fetch` doesn't tell
 * when that is so.
 */
export function sendOrder(
  url: string,
  { method = 'POST', headers, body }: GatewayOrder,
  upload: Upload,
) {
  return new Promise<Response>((answer, fail) => {
    if (upload.cancelSignal?.aborted) return fail(generationCancelled());
    const request = new XMLHttpRequest();
    request.open(method, url);
    request.responseType = 'blob';
    for (const [name, value] of new Headers(headers)) request.setRequestHeader(name, value);

    const watch = watchUpload(upload, () => request.abort());
    request.upload.onload = watch.end;
    // `loadend` follows success, error and abort alike, so the watch stops however the request
    // ends.
    request.onloadend = watch.stop;
    request.onabort = () => fail(generationCancelled());
    request.onerror = () => fail(new TypeError('Failed to fetch'));
    request.onload = () => {
      const { status, statusText, response } = request;
      // The `Response` constructor throws if one of these statuses comes with a body, even an
      // empty blob.
      const isEmpty = [204, 205, 304].includes(status);
      const said = { status, statusText, headers: readHeaders(request.getAllResponseHeaders()) };
      answer(new Response(isEmpty ? null : (response as Blob), said));
    };
    request.send(body as XMLHttpRequestBodyInit);
  });
}

const readHeaders = (text: string) =>
  text
    .trim()
    .split(/\r?\n/)
    .filter(Boolean)
    .map((line): [string, string] => {
      // Only the first colon separates, so `x-time: 10:30` gives `x-time` and `10:30`.
      const end = line.indexOf(':');
      return [line.slice(0, end), line.slice(end + 1).trim()];
    });
