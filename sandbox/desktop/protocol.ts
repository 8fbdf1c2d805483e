import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { CustomScheme } from 'electron';
import { app } from './app.ts';
import { strict } from './strict.ts';

type Handler = (request: Request) => Response | Promise<Response>;

const handlers = new Map<string, Handler>();
const fetchable = new Set<string>();
/** Only our own pages may read what the handlers answer. */
const secret = randomBytes(16).toString('hex');
let address: Promise<string> | undefined;

export const protocol = strict('protocol', {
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
 * Where a page finds the answers of each handled scheme. The browser knows nothing of the schemes,
 * and DevTools could answer only with whole files, so a loopback port streams them.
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
  // Loading it takes a quarter of the time until the browser can be started, which comes first.
  const { createServer } = await import('node:http');
  const server = createServer((request, response) => {
    respond(request, response).catch((error) => {
      // A page gives up most ranges of a film before their end.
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
