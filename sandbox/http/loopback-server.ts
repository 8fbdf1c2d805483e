import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { createFaults } from './faults.ts';

const LARGEST_BODY = 128 * 1024 * 1024;

export type Fields = Record<string, unknown>;
export type Handler = (call: Call) => unknown;

/** Routes that word their refusals alike. A route is written "POST /things/:id". */
export interface Area {
  routes: Record<string, Handler>;
  wordRefusal?: (refusal: Refusal) => Fields;
}

/** What a handler throws to answer with an error. */
export class Refusal extends Error {
  readonly status: number;
  readonly fields: Fields;

  constructor(status: number, message: string, fields: Fields = {}) {
    super(message);
    this.status = status;
    this.fields = fields;
  }
}

/** What a handler returns to answer something else than JSON with status 200. */
export class Answer {
  readonly status: number;
  readonly headers: Record<string, string>;
  readonly body: string | Uint8Array | AsyncIterable<string | Uint8Array>;

  constructor(body: Answer['body'], headers: Record<string, string> = {}, status = 200) {
    this.body = body;
    this.headers = headers;
    this.status = status;
  }
}

/** One request, with its body read only when the handler asks for it. */
export class Call {
  readonly query: URLSearchParams;
  readonly params: Record<string, string>;
  readonly #request: IncomingMessage;

  constructor(request: IncomingMessage, query: URLSearchParams, params: Record<string, string>) {
    this.#request = request;
    this.query = query;
    this.params = params;
  }

  header(name: string) {
    return String(this.#request.headers[name.toLowerCase()] ?? '').trim();
  }

  get bearer() {
    return /^Bearer +(\S+)$/i.exec(this.header('authorization'))?.[1] ?? '';
  }

  async bytes() {
    const chunks: Buffer[] = [];
    let size = 0;
    for await (const chunk of this.#request) {
      size += chunk.length;
      if (size > LARGEST_BODY) throw new Refusal(413, 'The request is too large');
      chunks.push(chunk);
    }
    return Buffer.concat(chunks);
  }

  async json(): Promise<Fields> {
    const text = (await this.bytes()).toString('utf8');
    try {
      const body: unknown = JSON.parse(text || '{}');
      if (body && typeof body === 'object' && !Array.isArray(body)) return body as Fields;
    } catch {}
    throw new Refusal(400, 'The request body is not a JSON object');
  }

  async urlEncoded() {
    return new URLSearchParams((await this.bytes()).toString('utf8'));
  }

  async multipart() {
    const headers = { 'content-type': this.header('content-type') };
    const bytes = await this.bytes();
    try {
      return await new Response(new Uint8Array(bytes), { headers }).formData();
    } catch {
      throw new Refusal(400, 'The request body is not a multipart form');
    }
  }
}

interface Route {
  name: string;
  method: string;
  segments: string[];
  handler: Handler;
  wordRefusal: (refusal: Refusal) => Fields;
}

/** Serves the areas on 127.0.0.1, together with the routes under `/sandbox/faults`. */
export async function startLoopbackServer(port: number, areas: readonly Area[]) {
  const routes = areas.flatMap(routesOf);
  const faults = createFaults(routes.map(({ name }) => name));
  const controls = routesOf({ routes: faults.routes });

  const server = createServer(async (request, response) => {
    const { pathname, searchParams } = new URL(request.url ?? '/', 'http://127.0.0.1');
    allowEveryPage(request, response);
    if (request.method === 'OPTIONS') return response.writeHead(204).end();

    const found = findRoute([...routes, ...controls], request.method, pathname);
    if (!found) return sendJson(response, 404, { error: 'Not found' });
    const { route, params } = found;
    try {
      const fault = await faults.strike(route.name);
      if (fault === 'drop') return request.destroy();
      const answer = fault ?? (await route.handler(new Call(request, searchParams, params)));
      if (!(answer instanceof Answer)) return sendJson(response, 200, answer);
      response.writeHead(answer.status, answer.headers);
      if (typeof answer.body === 'string' || answer.body instanceof Uint8Array) {
        return response.end(answer.body);
      }
      for await (const chunk of answer.body) response.write(chunk);
      response.end();
    } catch (error) {
      if (response.headersSent) return response.destroy();
      const refusal = error instanceof Refusal ? error : new Refusal(500, String(error));
      sendJson(response, refusal.status, route.wordRefusal(refusal));
    }
  });

  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, '127.0.0.1', resolve);
  });
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    close: () =>
      new Promise<void>((resolve) => {
        server.close(() => resolve());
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
    if (route.method !== method || route.segments.length !== given.length) continue;
    const params: Record<string, string> = {};
    const fits = route.segments.every((segment, index) => {
      const value = given[index] ?? '';
      if (!segment.startsWith(':')) return segment === value;
      params[segment.slice(1)] = value;
      return value !== '';
    });
    if (fits) return { route, params };
  }
}

/** A page loaded from a file has the origin "null"; no answer depends on a cookie. */
function allowEveryPage(request: IncomingMessage, response: ServerResponse) {
  response.setHeader('Access-Control-Allow-Origin', '*');
  if (request.method !== 'OPTIONS') return;
  const wanted = request.headers['access-control-request-headers'];
  response.setHeader('Access-Control-Allow-Methods', 'GET, POST, DELETE');
  if (wanted) response.setHeader('Access-Control-Allow-Headers', wanted);
}

function sendJson(response: ServerResponse, status: number, body: unknown) {
  response.writeHead(status, { 'Content-Type': 'application/json; charset=utf-8' });
  response.end(JSON.stringify(body));
}
