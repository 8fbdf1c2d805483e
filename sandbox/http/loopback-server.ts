/*
 * Turns the declared areas into an HTTP server on the loopback interface and carries each request
 * from its URL to a finished answer. The caller check comes before the route lookup, and only a
 * request that passes both becomes a Call. `serve` then takes a due fault, runs the handler and
 * hands the result to `send`, which writes every body. Handlers may return plain values or throw;
 * both end up as an Answer. The faults, the remembered requests and their counts belong to one
 * started server.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Answer, type Area, Call, type Fields, type Handler, Refusal } from './call.ts';
import { createFaults, type Interruption } from './faults.ts';
import { isCallerOnThisComputer } from './own-callers.ts';

/**
 * The limit for each route, so that many status requests don't push out the request that started
 * the task.
 */
const REMEMBERED_REQUESTS = 1000;

interface Route {
  name: string;
  method: string;
  segments: string[];
  handler: Handler;
  wordRefusal: (refusal: Refusal) => Fields;
}

/**
 * Serves the areas on 127.0.0.1. Every server also answers `/sandbox/faults` (see `faults.ts`) and
 * `GET /sandbox/requests`: the latest requests of each route, oldest first, with the status each
 * got (0 when it was dropped). Web pages from other origins are refused unless they send `pageKey`
 * as the query value `key`.
 */
export async function startLoopbackServer(port: number, areas: readonly Area[], pageKey?: string) {
  const routes = areas.flatMap(routesOf);
  const faults = createFaults(routes.map(({ name }) => name));
  const received: { route: string; status: number; notes: Fields }[] = [];
  const counts = new Map<string, number>();
  const controls = routesOf({
    routes: { ...faults.routes, 'GET /sandbox/requests': () => received },
  });

  // Adds a record and drops the oldest of the same route once the limit is passed. The 1001st
  // request of a route raises its count to 1001, so its first record is removed and the count is
  // stored as 1000 again. Records of other routes stay where they are.
  function remember(record: (typeof received)[number]) {
    received.push(record);
    const count = (counts.get(record.route) ?? 0) + 1;
    if (count > REMEMBERED_REQUESTS) {
      received.splice(
        received.findIndex(({ route }) => route === record.route),
        1,
      );
    }
    counts.set(record.route, Math.min(count, REMEMBERED_REQUESTS));
  }

  async function serve(route: Route, call: Call, response: ServerResponse) {
    const fault = faults.next(route.name);
    // Shares the notes object with the call, so details that the handler adds later show up in the
    // remembered record. The status stays 0 until an answer or refusal is known.
    const record = { route: route.name, status: 0, notes: call.notes };
    // Control requests are left out, otherwise reading the list would add to it.
    if (!controls.includes(route)) remember(record);
    try {
      const instead = await fault?.before();
      if (instead === 'drop') return response.destroy();
      const answer = instead ?? toAnswer(await route.handler(call));
      record.status = answer.status;
      const late = fault?.after;
      if (late instanceof Answer) return await send(response, late);
      if (late) return await send(response, toAnswer(route.wordRefusal(late), late));
      await send(response, answer, fault?.interruption);
    } catch (error) {
      // After the headers have gone out no other status can be sent, for example when a streamed
      // body throws midway. Closing the connection is how the client learns of it.
      if (response.headersSent) return response.destroy();
      const refusal = error instanceof Refusal ? error : new Refusal(500, String(error));
      record.status = refusal.status;
      await send(response, toAnswer(route.wordRefusal(refusal), refusal));
    }
  }

  const server = createServer((request, response) => {
    const [path = '/', ...query] = (request.url ?? '/').split('?');
    // Set before any refusal below, so that a page can read the reason for it. Control paths get
    // no such headers.
    if (!path.startsWith('/sandbox/')) allowEveryPage(request, response);
    if (request.method === 'OPTIONS') return response.writeHead(204).end();
    const fields = new URLSearchParams(query.join('?'));
    if (!isCallerOnThisComputer(request, fields.get('key'), pageKey)) {
      return send(
        response,
        toAnswer({ error: 'Only pages and programs of this machine may call' }, { status: 403 }),
      );
    }
    // The first match wins, so a route of an area goes before a control with the same pattern.
    const found = findRoute([...routes, ...controls], request.method, path);
    if (!found) return send(response, toAnswer({ error: 'Not found' }, { status: 404 }));
    return serve(found.route, new Call(request, fields, found.params), response);
  });

  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, '127.0.0.1', resolve);
  });
  // Read back from the server because port 0 lets the system choose a free one.
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    close: () =>
      new Promise<void>((resolve) => {
        server.close(() => resolve());
        // `close` alone waits for open connections, and a stalled answer would keep it waiting.
        server.closeAllConnections();
      }),
  };
}

function routesOf({ routes, wordRefusal = plainRefusal }: Area): Route[] {
  return Object.entries(routes).map(([name, handler]) => {
    const [method = '', path = ''] = name.split(' ');
    return { name, method, segments: path.split('/'), handler, wordRefusal };
  });
}

const plainRefusal = ({ message, fields }: Refusal) => ({ error: message, ...fields });

function findRoute(routes: readonly Route[], method: string | undefined, path: string) {
  const given = path.split('/');
  for (const route of routes) {
    const last = route.segments.length - 1;
    const values = route.segments[last]?.startsWith('*')
      ? [...given.slice(0, last), given.slice(last).join('/')]
      : given;
    if (route.method !== method || route.segments.length !== values.length) continue;
    const params: Record<string, string> = {};
    const fits = route.segments.every((segment, index) => {
      const value = values[index] ?? '';
      if (!/^[:*]/.test(segment)) return segment === value;
      // Decoding follows the split, so `a%2Fb` stays one segment and yields "a/b".
      params[segment.slice(1)] = decode(value);
      return value !== '';
    });
    if (fits) return { route, params };
  }
}

function decode(segment: string) {
  try {
    return decodeURIComponent(segment);
  } catch {
    return segment;
  }
}

/**
 * Allows requests from all pages: one loaded from a file has the origin "null", and no answer
 * depends on a cookie.
 */
function allowEveryPage(request: IncomingMessage, response: ServerResponse) {
  response.setHeader('Access-Control-Allow-Origin', '*');
  response.setHeader('Access-Control-Expose-Headers', '*');
  if (request.method !== 'OPTIONS') return;
  const wanted = request.headers['access-control-request-headers'];
  response.setHeader('Access-Control-Allow-Methods', 'GET, POST, DELETE');
  // The requested names are repeated because a `*` here would not cover `Authorization`.
  if (wanted) response.setHeader('Access-Control-Allow-Headers', wanted);
}

function toAnswer(value: unknown, { status = 200, headers = {} }: Partial<Answer> = {}) {
  if (value instanceof Answer) return value;
  const type = { 'Content-Type': 'application/json; charset=utf-8' };
  return new Answer(JSON.stringify(value), { ...type, ...headers }, status);
}

const PARTS_BEFORE_INTERRUPTION = 3;

async function send(response: ServerResponse, answer: Answer, interruption?: Interruption) {
  const { status, headers, body } = answer;
  const whole = typeof body === 'string' || body instanceof Uint8Array ? Buffer.from(body) : null;
  const length = whole && { 'Content-Length': String(whole.length) };
  response.writeHead(status, { ...headers, ...length });
  if (whole && !interruption) return response.end(whole);
  // A stream may begin with a pause, so the headers are sent now.
  response.flushHeaders();

  // The announced length remains that of the whole body: of 100 bytes, 50 are sent and the client
  // can tell that the rest is missing.
  const half = whole?.subarray(0, whole.length / 2);
  let parts = 0;
  for await (const part of half ? [half] : (body as AsyncIterable<string | Uint8Array>)) {
    if (response.destroyed) return;
    // Waits for each write, so a fast source doesn't pile up parts in memory.
    await new Promise((resolve) => response.write(part, resolve));
    if (interruption && ++parts === PARTS_BEFORE_INTERRUPTION) break;
  }
  if (interruption === 'stall') return;
  if (interruption === 'cut') response.destroy();
  else response.end();
}
