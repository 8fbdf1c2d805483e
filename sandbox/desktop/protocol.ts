import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { CustomScheme } from 'electron';
import { app } from './app.ts';
import { failOnUnknownParts } from './strict.ts';

type Handler = (request: Request) => Response | Promise<Response>;

const handlers = new Map<string, Handler>();
const fetchable = new Set<string>();
/** A secret part of the address, so that only our own pages can read the answers. */
const secret = randomBytes(16).toString('hex');
let address: Promise<string> | undefined;

export const protocol = failOnUnknownParts('protocol', {
  registerSchemesAsPrivileged(schemes: CustomScheme[]) {
    if (app.isReady()) {
      throw new Error('protocol.registerSchemesAsPrivileged should be called before app is ready');
    }
    for (const { scheme, privileges } of schemes) {
      if (privileges?.supportFetchAPI && privileges.corsEnabled) fetchable.add(scheme);
    }
  },
  handle(scheme: string, handler: Handler) {
    if (handlers.has(scheme)) throw new Error(`The scheme "${scheme}" has a handler already`);
    handlers.set(scheme, handler);
    address ??= listen();
  },
});

/**
 * The loopback address that answers for each custom scheme. The browser doesn't know the schemes,
 * and DevTools could only answer with whole files, so a local server streams them.
 */
export async function schemeAddresses() {
  const base = await address;
  return [...handlers.keys()].map((scheme) => ({
    prefix: `${scheme}://`,
    address: `${base}/${secret}/${scheme}/`,
    isFetchable: fetchable.has(scheme),
  }));
}

async function listen() {
  // Loaded late, since it would delay the start of the browser by a quarter.
  const { createServer } = await import('node:http');
  const server = createServer((request, response) => {
    respond(request, response).catch((error) => {
      // A page often cancels its requests for parts of a video.
      if (error.code !== 'ERR_STREAM_PREMATURE_CLOSE') console.error('protocol.handle:', error);
      response.destroy();
    });
  });
  server.unref();
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

async function respond(incoming: IncomingMessage, outgoing: ServerResponse) {
  const [, given, scheme = '', ...path] = (incoming.url ?? '').split('/');
  const handler = handlers.get(scheme);
  if (given !== secret || !handler) {
    outgoing.writeHead(404).end();
    return;
  }
  const headers = new Headers(incoming.headers as Record<string, string>);
  for (const name of ['host', 'connection']) headers.delete(name);
  const aborted = new AbortController();
  outgoing.on('close', () => aborted.abort());
  const hasBody = incoming.method !== 'GET' && incoming.method !== 'HEAD';
  const response = await handler(
    new Request(`${scheme}://${path.join('/')}`, {
      method: incoming.method ?? 'GET',
      headers,
      signal: aborted.signal,
      ...(hasBody && { body: Readable.toWeb(incoming) as ReadableStream, duplex: 'half' }),
    }),
  );
  outgoing.writeHead(response.status, Object.fromEntries(response.headers));
  if (response.body) await pipeline(Readable.fromWeb(response.body as never), outgoing);
  else outgoing.end();
}
