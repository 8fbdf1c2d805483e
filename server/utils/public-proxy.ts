import { once } from 'node:events';
import { createServer, request as forward } from 'node:http';
import { type AddressInfo, connect, type Socket } from 'node:net';
import { publicLookup, refuseWrittenAddress } from './public-fetch.ts';

/**
 * A way to the public network for programs that follow whatever a page says: through it they reach
 * nothing of this computer and its neighbours.
 */
export async function startPublicProxy() {
  const sockets = new Set<Socket>();
  const server = createServer((request, response) => {
    const url = URL.parse(request.url ?? '');
    const refusal = url ? refuseWrittenAddress(url.hostname) : new Error('Not an address');
    if (!url || refusal) return void response.writeHead(403).end();
    const { 'proxy-connection': _, ...headers } = request.headers;
    const { method } = request;
    const onward = forward(url, { method, headers, lookup: publicLookup }, (answer) => {
      response.writeHead(answer.statusCode ?? 502, answer.headers);
      answer.pipe(response);
    });
    onward.on('error', () => response.destroy());
    request.pipe(onward);
  });
  server.on('connection', (socket) => {
    sockets.add(socket);
    socket.once('close', () => sockets.delete(socket));
  });
  server.on('connect', (request, client: Socket, head: Buffer) => {
    const { hostname: host, port } = URL.parse(`https://${request.url}`) ?? {};
    const end = () => client.destroy();
    client.on('error', end);
    if (!host || refuseWrittenAddress(host)) {
      return void client.end('HTTP/1.1 403 Forbidden\r\n\r\n');
    }
    const onward = connect({ host, port: Number(port || 443), lookup: publicLookup }, () => {
      client.write('HTTP/1.1 200 Connection Established\r\n\r\n');
      onward.write(head);
      onward.pipe(client);
      client.pipe(onward);
    });
    onward.on('error', end);
    client.once('close', () => onward.destroy());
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
