import { randomUUID, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import {
  localhostHostValidation,
  localhostOriginValidation,
  toWebRequest,
} from '@modelcontextprotocol/node';
import {
  isLegacyRequest,
  WebStandardStreamableHTTPServerTransport,
} from '@modelcontextprotocol/server';
import { fieldsOf } from '../../../shared/fields.ts';
import {
  createNewestProtocol,
  createProtocolServer,
  type McpProtocolOptions,
} from './mcp-server.ts';

const MAX_BODY_BYTES = 1024 ** 2;
const MAX_REQUESTS = 16;
const REQUEST_TIMEOUT_MS = 120_000;
const LIMITS = {
  requestTimeout: 15_000,
  headersTimeout: 10_000,
  keepAliveTimeout: 5000,
  /** How often the first two limits are checked. */
  connectionsCheckingInterval: 1000,
};
const MAX_CONNECTIONS = 32;

export interface McpServerOptions extends McpProtocolOptions {
  token: string;
  /** The port to listen on; 0 lets the system choose. */
  port?: number;
  requestTimeoutMs?: number;
}

interface McpServerStatus {
  running: boolean;
  port: number;
  url?: string;
}

class Refusal extends Error {
  readonly status: number;
  constructor(status: number, message: string) {
    super(message);
    this.status = status;
  }
}

/** The MCP server for other agents on this computer. Every request needs the token. */
export function createMorlavexMcpServer({
  token,
  port = 31415,
  requestTimeoutMs = REQUEST_TIMEOUT_MS,
  ...options
}: McpServerOptions) {
  if (token.length < 32) throw new Error('MCP requires a strong local access token.');
  if (!Number.isInteger(port) || port < 0 || port > 65_535) throw new Error('Invalid MCP port.');

  const authorization = Buffer.from(`Bearer ${token}`);
  const isLoopbackHost = localhostHostValidation();
  const isLoopbackOrigin = localhostOriginValidation();
  let listener: Server | undefined;
  let newestProtocol: ReturnType<typeof createNewestProtocol> | undefined;
  let inFlight = 0;
  /** The answers that are being prepared, by their client's session and the request's id. */
  const answering = new Map<string, ServerResponse>();
  /** The last start or stop, so that the next one waits for it. */
  let changing: Promise<unknown> = Promise.resolve();

  async function answer(request: IncomingMessage, response: ServerResponse) {
    if (!isLoopbackHost(request, response) || !isLoopbackOrigin(request, response)) return;
    if (!hasToken(request)) {
      response.setHeader('WWW-Authenticate', 'Bearer realm="Morlavex"');
      throw new Refusal(401, 'Unauthorized');
    }
    if (request.url !== '/mcp') throw new Refusal(404, 'Not found');
    if (request.method !== 'POST') {
      // GET would open an event stream on which we never send anything.
      response.setHeader('Allow', 'POST');
      throw new Refusal(405, 'Method not allowed');
    }
    if (inFlight >= MAX_REQUESTS) throw new Refusal(429, 'Too many MCP requests');
    if (Number(request.headers['content-length']) > MAX_BODY_BYTES) {
      throw new Refusal(413, 'Request too large');
    }

    inFlight += 1;
    const exchange = new AbortController();
    const deadline = setTimeout(
      () => refuse(response, new Refusal(504, 'MCP request timed out')),
      requestTimeoutMs,
    );
    response.once('close', () => {
      inFlight -= 1;
      clearTimeout(deadline);
      exchange.abort(new Error('Nobody waits for the answer any more'));
    });
    const body = await readBody(request);
    if (response.writableEnded) return;
    noteSession(request, response, body);
    await send(await serve(request, body, exchange.signal), response);
  }

  /**
   * Older clients keep the connection of a request that they cancel, and say so in another one. Both
   * name the session that the client was given at its beginning.
   */
  function noteSession({ headers }: IncomingMessage, response: ServerResponse, body: unknown) {
    const { method, id, params } = fieldsOf(body);
    if (method === 'initialize') response.setHeader('Mcp-Session-Id', randomUUID());
    const session = headers['mcp-session-id'];
    if (!session) return;
    const nameOf = (requestId: unknown) => JSON.stringify([session, requestId]);
    if (method === 'notifications/cancelled') {
      // The end of the answer ends the work for it.
      answering
        .get(nameOf(fieldsOf(params).requestId))
        ?.writeHead(202)
        .end();
    } else if (id !== undefined) {
      answering.set(nameOf(id), response);
      response.once('close', () => answering.delete(nameOf(id)));
    }
  }

  function hasToken({ headers }: IncomingMessage) {
    const given = Buffer.from(headers.authorization ?? '');
    return given.length === authorization.length && timingSafeEqual(given, authorization);
  }

  /** Answers with the newest protocol or, for older clients, with the one before it. */
  async function serve(incoming: IncomingMessage, parsedBody: unknown, signal: AbortSignal) {
    const request = await toWebRequest(incoming, parsedBody, { signal });
    if (!(await isLegacyRequest(request, parsedBody))) {
      newestProtocol ??= createNewestProtocol(options);
      return newestProtocol.fetch(request, { parsedBody });
    }
    const server = createProtocolServer(options, { signal });
    const transport = new WebStandardStreamableHTTPServerTransport({ enableJsonResponse: true });
    await server.connect(transport);
    // When the client disconnects, the library would otherwise wait for the tool for ever.
    signal.addEventListener('abort', () => void server.close().catch(() => {}), { once: true });
    return transport.handleRequest(request, { parsedBody });
  }

  function listen() {
    const opened = createServer(LIMITS, (request, response) => {
      answer(request, response).catch((error) => {
        const isExpected = error instanceof Refusal;
        refuse(response, isExpected ? error : new Refusal(400, 'Invalid MCP request'));
      });
    });
    opened.maxConnections = MAX_CONNECTIONS;
    opened.listen(port, '127.0.0.1');
    return once(opened, 'listening').then(() => opened);
  }

  function status(): McpServerStatus {
    const address = listener?.address() as AddressInfo | null | undefined;
    if (!address) return { running: false, port };
    return { running: true, port: address.port, url: `http://127.0.0.1:${address.port}/mcp` };
  }

  function inTurn<Result>(change: () => Promise<Result>) {
    const result = changing.then(change);
    changing = result.catch(() => {});
    return result;
  }

  return {
    status,

    start: () =>
      inTurn(async () => {
        listener ??= await listen();
        return status();
      }),

    stop: () =>
      inTurn(async () => {
        const closing = listener;
        listener = undefined;
        if (!closing) return;
        const closed = once(closing, 'close');
        closing.close();
        closing.closeAllConnections();
        await newestProtocol?.close();
        newestProtocol = undefined;
        await closed;
      }),
  };
}

export type MorlavexMcpServer = ReturnType<typeof createMorlavexMcpServer>;

async function readBody(request: IncomingMessage): Promise<unknown> {
  const parts: Buffer[] = [];
  let size = 0;
  // Ending the loop early would close the connection before the refusal is sent.
  for await (const part of request.iterator({ destroyOnReturn: false })) {
    size += part.length;
    if (size > MAX_BODY_BYTES) throw new Refusal(413, 'Request too large');
    parts.push(part);
  }
  return JSON.parse(Buffer.concat(parts).toString());
}

function refuse(response: ServerResponse, { status, message }: Refusal) {
  if (response.headersSent) return void response.destroy();
  const { req: request } = response;
  const body = Buffer.from(JSON.stringify({ error: message }));
  response.writeHead(status, {
    'Content-Type': 'application/json',
    'Content-Length': body.length,
    Connection: 'close',
  });
  if (request.complete) return void response.end(body);
  // A client that is still sending would see a broken connection instead of the reason.
  response.write(body);
  request.once('end', () => response.end()).resume();
}

async function send(answer: Response, response: ServerResponse) {
  const body = Buffer.from(await answer.arrayBuffer());
  if (response.headersSent || response.destroyed) return;
  response.writeHead(answer.status, Object.fromEntries(answer.headers));
  response.end(body);
}
