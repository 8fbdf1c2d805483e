import { once } from 'node:events';
import { createServer, request as forward } from 'node:http';
import { type AddressInfo, connect, type Socket } from 'node:net';
import { pipeline, type Readable } from 'node:stream';
import { publicLookup, refusePrivateIp } from './public-fetch.ts';

/**
 * The most bytes that one connection may transfer, since a page without end would fill the reader's
 * memory.
 */
const MOST_BYTES = 200 * 1024 ** 2;

/**
 * Starts a proxy for programs that open whatever address a page names. Through it they can reach
 * the public network, but not this computer or its local network.
 */
export async function startPublicProxy() {
  const sockets = new Set<Socket>();
  const server = createServer((request, response) => {
    const url = URL.parse(request.url ?? '');
    if (url?.protocol !== 'http:' || refusePrivateIp(url.hostname)) {
      return void response.writeHead(403).end();
    }
    const { 'proxy-connection': _, ...headers } = request.headers;
    const { method } = request;
    // No connection is reused, because one opened by other code may lead to a private address.
    const options = { method, headers, lookup: publicLookup, agent: false };
    const onward = forward(url, options, (answer) => {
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
  server.on('connect', (request, client: Socket, head: Buffer) => {
    const { hostname = '', port } = URL.parse(`https://${request.url}`) ?? {};
    const end = () => client.destroy();
    client.on('error', end);
    if (!hostname || refusePrivateIp(hostname)) {
      return void client.end('HTTP/1.1 403 Forbidden\r\n\r\n');
    }
    const host = hostname.replace(/^\[|\]$/g, '');
    const onward = connect({ host, port: Number(port || 443), lookup: publicLookup }, () => {
      client.write('HTTP/1.1 200 Connection Established\r\n\r\n');
      onward.write(head);
      endWhenTooLong(onward, client);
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

function endWhenTooLong(source: Readable, reader: { destroy(): unknown }) {
  let size = 0;
  source.on('data', (part: Buffer) => {
    size += part.length;
    if (size > MOST_BYTES) reader.destroy();
  });
}
