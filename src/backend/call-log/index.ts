/*
 * Logs AI calls of two kinds: calls to the shell that are run through `logIpcCall`, and `fetch`
 * requests to a few routes once `installApiRequestLogging` has wrapped `window.fetch`. Both take
 * the time and the request before the call and add the finished entry when it ends, so a running
 * call isn't in the log yet. The caller still gets the call's own answer or error.
 */
import { messageOf } from '../../../shared/failure.ts';
import { parseJson } from '../../../shared/parse-json.ts';
import { watchAccount } from '../kept-for-account.ts';
import { commentOf, describeRequest, isPending, type LoggedOperation } from './describe-call.ts';
import { type ApiLogEntry, appendApiLogEntry } from './entries.ts';
import { redactApiLogValue, toPayloadText } from './redact.ts';

export {
  type ApiLogEntry,
  clearApiLog,
  getApiLogEntries,
  removeApiLogEntries,
  subscribeApiLog,
} from './entries.ts';

type Outcome = Pick<ApiLogEntry, 'status' | 'ok' | 'outcome'> & Partial<ApiLogEntry>;

/** Starts a log entry. The returned function completes it with the outcome, and never throws. */
function startEntry(
  operation: LoggedOperation,
  call: Pick<ApiLogEntry, 'method' | 'url' | 'requestHeaders'>,
  request: unknown,
) {
  // This clock only measures the duration, because it doesn't jump when the system time is
  // changed. `Date.now()` supplies the id and the timestamp, which therefore show the start of the
  // call, not its end.
  const start = performance.now();
  const now = Date.now();
  const isSameAccount = watchAccount();
  return (end: Outcome) => {
    // A call that outlives its account is dropped, so that it doesn't appear in the log of the
    // next one.
    if (!isSameAccount()) return;
    try {
      appendApiLogEntry({
        id: `${now}-${Math.random().toString(36).slice(2, 8).padEnd(6, '0')}`,
        timestamp: new Date(now).toISOString(),
        operation,
        ...call,
        durationMs: Math.round(performance.now() - start),
        ...describeRequest(operation, request),
        ...(request !== undefined && { requestPayload: toPayloadText(request) }),
        ...end,
      });
    } catch (error) {
      // An error thrown from here would take `logIpcCall` into its `catch` after a good answer,
      // and the caller would see a failure.
      console.warn('The call could not be logged:', error);
    }
  };
}

const failed = (error: unknown, fallback: string) => {
  const message = messageOf(error) || fallback;
  // Anything can be thrown, even null, which couldn't be destructured without the empty object.
  // The cause is preferred to the stack for the payload.
  const { cause, stack } = (error ?? {}) as Partial<Error>;
  return {
    ok: false,
    outcome: 'Failed' as const,
    error: message,
    comment: message,
    responsePayload: toPayloadText(String(cause ?? stack ?? message)),
  };
};

/** Runs a call to the shell and logs it. */
export async function logIpcCall<Answer>(
  operation: LoggedOperation,
  name: string,
  payload: unknown,
  call: () => Promise<Answer>,
): Promise<Answer> {
  const end = startEntry(operation, { method: 'IPC', url: `ipc://${name}` }, payload);
  try {
    const answer = await call();
    // A shell call has no HTTP status, so 202, 200 and 500 are set here to match the outcome.
    const pending = isPending(answer);
    end({
      status: pending ? 202 : 200,
      ok: true,
      outcome: pending ? 'Pending' : 'Passed',
      comment: commentOf(answer),
      responsePayload: toPayloadText(answer),
    });
    return answer;
  } catch (error) {
    end({ status: 500, ...failed(error, 'IPC error') });
    throw error;
  }
}

/** Orders are not among them: `logIpcCall` logs these, with how they end. */
const ROUTES: readonly (readonly [RegExp, LoggedOperation])[] = [
  [/\/api\/gemini\/describe-image$/i, 'Image Description'],
  [/\/api\/gemini\/optimize-prompt$/i, 'Prompt Optimization'],
];

let isInstalled = false;

/** Logs the small AI calls that the page sends with `fetch`, as it does in a browser. */
export function installApiRequestLogging() {
  // A second installation would wrap the wrapper and log each call twice.
  if (isInstalled) return;
  isInstalled = true;
  // `fetch` throws if it is called without the window as its `this`.
  const send = window.fetch.bind(window);
  window.fetch = async (input, init) => {
    const given = input instanceof Request ? input : undefined;
    const url = given?.url ?? String(input);
    // Resolves relative addresses and leaves out the query, so `/api/gemini/describe-image?x=1`
    // still matches a pattern that ends in `$`.
    const { pathname } = new URL(url, location.href);
    const operation = ROUTES.find(([path]) => path.test(pathname))?.[1];
    if (!operation) return send(input, init);

    // A body can be read only once, so a copy is read and the request itself can still be sent.
    const body = init?.body ?? (await given?.clone().text());
    const end = startEntry(
      operation,
      {
        method: (init?.method ?? given?.method ?? 'GET').toUpperCase(),
        url,
        requestHeaders: headersOf(init?.headers ?? given?.headers),
      },
      typeof body === 'string' ? (parseJson(body) ?? body) : body && String(body),
    );
    try {
      const answer = await send(input, init);
      // Reads a copy, so the caller can still read the answer, which it gets only after the whole
      // text has arrived. If reading fails, the entry just lacks the payload.
      const text = await answer
        .clone()
        .text()
        .catch(() => '');
      const content = parseJson(text) ?? text;
      const pending = answer.status === 202 || isPending(content);
      end({
        status: answer.status,
        ok: answer.ok,
        outcome: pending ? 'Pending' : answer.ok ? 'Passed' : 'Failed',
        comment: commentOf(content),
        responseHeaders: headersOf(answer.headers),
        ...(text && { responsePayload: toPayloadText(content) }),
      });
      return answer;
    } catch (error) {
      // Without an answer there is no status, hence null.
      end({ status: null, ...failed(error, 'Network error') });
      throw error;
    }
  };
}

function headersOf(headers: HeadersInit | undefined) {
  const entries = [...new Headers(headers)];
  if (entries.length === 0) return undefined;
  // `Headers` gives the names in lower case, and the values are redacted by name, such as that of
  // `authorization`.
  return redactApiLogValue(Object.fromEntries(entries)) as Record<string, unknown>;
}
