import { setTimeout as wait } from 'node:timers/promises';
import { Answer, type Call, type Fields, type Handler, Refusal } from './loopback-server.ts';

/**
 * Misbehaviour on demand. `POST /sandbox/faults` with a JSON body:
 *
 *   route     which route misbehaves, as its server declares it: "GET /me/entitlement"
 *   delayMs   wait this long first; alone, the route then answers as usual
 *   status    refuse with this status, worded as the route words its own errors
 *   message   the text of that refusal, for example "USER_DISABLED"
 *   drop      close the connection without an answer
 *   nonsense  answer an HTML page instead of JSON, with `status` or 200
 *   times     how many requests meet the fault (default 1)
 *
 * Faults of one route strike in the order they were posted. `DELETE /sandbox/faults` calms all.
 */
interface Fault {
  route: string;
  delayMs: number;
  status?: number;
  message?: string;
  drop: boolean;
  nonsense: boolean;
  times: number;
}

export function createFaults(routeNames: readonly string[]) {
  let waiting: Fault[] = [];

  const routes: Record<string, Handler> = {
    'POST /sandbox/faults': async (call: Call) => {
      waiting.push(readFault(await call.json(), routeNames));
      return { waiting };
    },
    'DELETE /sandbox/faults': () => {
      waiting = [];
      return { waiting };
    },
  };

  /** The answer that a fault puts in place of the route's own, if any. */
  async function strike(route: string): Promise<Answer | 'drop' | undefined> {
    const fault = waiting.find((one) => one.route === route);
    if (!fault) return;
    fault.times -= 1;
    waiting = waiting.filter(({ times }) => times > 0);

    if (fault.delayMs) await wait(fault.delayMs, undefined, { ref: false });
    if (fault.drop) return 'drop';
    if (fault.nonsense) return new Answer(HTML, { 'Content-Type': 'text/html' }, fault.status);
    if (fault.status) {
      const message = fault.message ?? `The sandbox was told to answer ${fault.status}`;
      throw new Refusal(fault.status, message);
    }
  }

  return { routes, strike };
}

const HTML = '<!doctype html><html><head><title>Bad gateway</title></head><body></body></html>';

/** A fault that would never strike is a mistake in a test, so it is refused. */
function readFault(body: Fields, routeNames: readonly string[]): Fault {
  const route = String(body.route);
  if (!routeNames.includes(route)) {
    throw new Refusal(400, `No route "${route}". There are: ${routeNames.join(', ')}`);
  }
  const fault: Fault = {
    route,
    delayMs: Number(body.delayMs ?? 0),
    drop: body.drop === true,
    nonsense: body.nonsense === true,
    times: Number(body.times ?? 1),
  };
  if (body.status !== undefined) fault.status = Number(body.status);
  if (body.message !== undefined) fault.message = String(body.message);
  if (!(fault.delayMs || fault.drop || fault.nonsense || fault.status)) {
    throw new Refusal(400, 'A fault needs delayMs, status, drop or nonsense');
  }
  return fault;
}
