import { setTimeout as wait } from 'node:timers/promises';
import { Answer, type Call, type Fields, type Handler, Refusal } from './call.ts';

/**
 * Misbehaviour on demand. `POST /sandbox/faults` with a JSON body:
 *
 *   route       which route misbehaves, as its server declares it: "GET /me/entitlement"
 *   times       how many requests meet the fault (default 1)
 *   delayMs     wait this long first; alone, the route then answers as usual
 *
 * and at most one of these. In the first four the route itself does nothing:
 *
 *   status      refuse with this status, worded as the route words its own errors, with `message`
 *               as its text and `retryAfter` (seconds) as its header when they are given
 *   answer      answer this JSON instead, or this text as it stands, with `status` or 200 and
 *               `headers`; with `late`, only after the work is done
 *   nonsense    answer an HTML page instead of JSON, with `status` or 200
 *   drop        close the connection without an answer
 *   fail        do the work, then refuse with this status all the same, worded like `status`
 *   cut         do the work, then close the connection in the middle of the answer
 *   stall       do the work, begin the answer and never end it
 *
 * Faults of one route strike in the order they were posted. `DELETE /sandbox/faults` calms all, and
 * ends the waiting of those that have struck.
 */
export function createFaults(routeNames: readonly string[]) {
  let waiting: { route: string; times: number; fault: Fault }[] = [];
  let delays = new AbortController();
  const delay = (ms: number) =>
    wait(ms, undefined, { ref: false, signal: delays.signal }).catch(() => {});

  const routes: Record<string, Handler> = {
    'POST /sandbox/faults': async (call: Call) => {
      const { route, times = 1, ...body } = await call.json();
      // An unknown route would never misbehave, which is a mistake in a test.
      if (!routeNames.includes(String(route))) {
        throw new Refusal(400, `No route "${route}". There are: ${routeNames.join(', ')}`);
      }
      waiting.push({ route: String(route), times: Number(times), fault: readFault(body, delay) });
      return { waiting: waiting.length };
    },
    'DELETE /sandbox/faults': () => {
      waiting = [];
      delays.abort();
      delays = new AbortController();
      return { waiting: 0 };
    },
  };

  function next(route: string): Fault | undefined {
    const found = waiting.find((one) => one.route === route);
    if (found && --found.times < 1) waiting = waiting.filter((one) => one !== found);
    return found?.fault;
  }

  return { routes, next };
}

/** How an answer breaks off: the connection closes ("cut"), or nothing more is sent ("stall"). */
export type Interruption = 'cut' | 'stall' | undefined;

interface Fault {
  /** Waits, and gives the answer that replaces the route's own, if there is one. */
  before(): Promise<Answer | 'drop' | undefined>;
  /** What takes its place once the work is done. */
  after?: Refusal | Answer;
  interruption: Interruption;
}

const KEYS = ['delayMs', 'status', 'answer', 'nonsense', 'drop', 'fail', 'cut', 'stall'];
const HTML = '<!doctype html><html><head><title>Bad gateway</title></head><body></body></html>';

function readFault(body: Fields, delay: (ms: number) => Promise<void>): Fault {
  if (!KEYS.some((key) => body[key])) throw new Refusal(400, `A fault needs ${KEYS.join(', ')}`);
  const [status, late] = [body.status, body.fail].map((code) => (code ? Number(code) : undefined));
  const message = String(body.message ?? `The sandbox was told to answer ${status ?? late}`);
  const headers = { ...(body.headers as Record<string, string> | undefined) };
  if (body.retryAfter) headers['Retry-After'] = String(body.retryAfter);
  const answer = toAnswer(body.answer, headers, status);

  return {
    after: late ? new Refusal(late, message, {}, headers) : body.late ? answer : undefined,
    interruption: body.cut ? 'cut' : body.stall ? 'stall' : undefined,
    async before() {
      if (body.delayMs) await delay(Number(body.delayMs));
      if (body.drop) return 'drop';
      if (body.nonsense) return new Answer(HTML, { 'Content-Type': 'text/html' }, status);
      if (answer) return body.late ? undefined : answer;
      if (status) throw new Refusal(status, message, {}, headers);
    },
  };
}

function toAnswer(answer: unknown, headers: Record<string, string>, status?: number) {
  if (!answer) return undefined;
  const isText = typeof answer === 'string';
  const type = { 'Content-Type': isText ? 'text/html' : 'application/json' };
  return new Answer(isText ? answer : JSON.stringify(answer), { ...type, ...headers }, status);
}
