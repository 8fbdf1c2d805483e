import { once } from 'node:events';
import {
  type ClientRequest,
  createServer,
  request as forward,
  type RequestOptions,
} from 'node:http';
import { type AddressInfo, connect, type Socket } from 'node:net';
import { type Duplex, pipeline, type Readable } from 'node:stream';
import { publicLookup, refusePrivateIp } from './public-address.ts';
import { connectThrough, refuseBehindProxy, requestThrough } from './user-proxy.ts';

/**
 * The most bytes that one connection may transfer, since a page without end would fill the reader's
 * memory.
 */
const MOST_BYTES = 200 * 1024 ** 2;

/**
 * Starts a proxy for programs that open whatever address a page names. Through it they can reach
 * the public network, but not this computer or its local network. `beyond` is the user's own proxy,
 * through which everything goes on.
 */
export async function startPublicProxy(beyond?: string) {
  const sockets = new Set<Socket>();
  const way = beyond ? wayThrough(new URL(beyond)) : DIRECT_WAY;
  const server = createServer(async (request, response) => {
    const url = URL.parse(request.url ?? '');
    if (url?.protocol !== 'http:' || (await way.refuse(url.hostname))) {
      return void response.writeHead(403).end();
    }
    const { 'proxy-connection': _, ...headers } = request.headers;
    const { method } = request;
    // No connection is reused, because one opened by other code may lead to a private address.
    const onward = await way.request(url, { method, headers, agent: false }).catch(() => undefined);
    if (!onward) return void response.destroy();
    onward.once('response', (answer) => {
      const { statusCode: status = 0 } = answer;
      // Servers may send an invalid status, which would make `writeHead` throw.
      response.writeHead(status < 200 ? 502 : status, answer.headers);
      endWhenTooLong(answer, response);
      pipeline(answer, response, () => {});
    });
    onward.on('error', () => response.destroy());
    response.once('close', () => onward.destroy());
    request.pipe(onward);
  });
  server.on('connection', (socket) => {
    sockets.add(socket);
    socket.once('close', () => sockets.delete(socket));
  });
  server.on('connect', async (request, client: Socket, head: Buffer) => {
    const { hostname = '', port } = URL.parse(`https://${request.url}`) ?? {};
    const end = () => client.destroy();
    client.on('error', end);
    if (!hostname || (await way.refuse(hostname))) {
      return void client.end('HTTP/1.1 403 Forbidden\r\n\r\n');
    }
    const host = hostname.replace(/^\[|\]$/g, '');
    const onward = await way.connect(host, Number(port || 443)).catch(end);
    if (!onward) return;
    onward.on('error', end);
    if (client.destroyed) return void onward.destroy();
    client.once('close', () => onward.destroy());
    client.write('HTTP/1.1 200 Connection Established\r\n\r\n');
    onward.write(head);
    endWhenTooLong(onward, client);
    onward.pipe(client);
    client.pipe(onward);
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    close() {
      for (const socket of sockets) socket.destroy();
      server.close();
    },
  };
}

/** How the proxy reaches the web: straight, or through the user's own proxy. */
interface Way {
  refuse(hostname: string): Promise<Error | undefined>;
  request(url: URL, options: RequestOptions): Promise<ClientRequest>;
  connect(host: string, port: number): Promise<Duplex>;
}

const DIRECT_WAY: Way = {
  refuse: async (hostname) => refusePrivateIp(hostname),
  request: async (url, options) => forward(url, { ...options, lookup: publicLookup }),
  async connect(host, port) {
    const socket = connect({ host, port, lookup: publicLookup });
    await once(socket, 'connect');
    return socket;
  },
};

const wayThrough = (proxy: URL): Way => ({
  refuse: refuseBehindProxy,
  request: (url, options) => requestThrough(proxy, url, options),
  connect: (host, port) => connectThrough(proxy, host, port),
});

function endWhenTooLong(source: Readable, reader: { destroy(): unknown }) {
  let size = 0;
  source.on('data', (part: Buffer) => {
    size += part.length;
    if (size > MOST_BYTES) reader.destroy();
  });
}
