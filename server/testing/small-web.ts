/*
 * Plays a whole web on one loopback port: requests for any host end at the same handler, which
 * notes the address in `asked` and looks up the page. An address without a page gets an empty 404.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import { type AddressInfo, connect } from 'node:net';

export interface WebPage {
  status?: number;
  type?: string;
  location?: string;
  body?: string | Uint8Array;
}

/**
 * Starts a proxy that answers with the given pages, for code that uses the proxy from the
 * environment. The pages are plain HTTP, listed by address; a function receives only the path.
 */
export async function serveSmallWeb(
  pages: Record<string, WebPage> | ((path: string) => WebPage | undefined),
) {
  const asked: string[] = [];
  const server = createServer((request, response) => {
    // A proxied request carries the full address and a tunnelled one just the path, which the Host
    // header completes.
    const url = URL.parse(request.url ?? '', `http://${request.headers.host}`)!;
    asked.push(url.href);
    const page = typeof pages === 'function' ? pages(url.pathname) : pages[url.href];
    const { status = 200, type = 'text/html', location, body = '' } = page ?? { status: 404 };
    response.writeHead(status, {
      'Content-Type': type,
      'Content-Length': Buffer.byteLength(body),
      ...(location && { Location: location }),
    });
    response.end(request.method === 'HEAD' ? undefined : body);
  });
  // Whatever host a tunnel is meant for, it leads back to this server.
  server.on('connect', (_request, client, head) => {
    const { port } = server.address() as AddressInfo;
    const onward = connect(port, '127.0.0.1', () => {
      client.write('HTTP/1.1 200 Connection Established\r\n\r\n');
      onward.write(head);
      onward.pipe(client);
      client.pipe(onward);
    });
    for (const socket of [client, onward]) socket.on('error', () => client.destroy());
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const proxy = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return {
    proxy,
    asked,
    close() {
      server.closeAllConnections();
      server.close();
    },
  };
}
