import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';

export interface ServiceRequest {
  method: string;
  path: string;
  headers: IncomingHttpHeaders;
  body: string;
}

/** An answer of the test service. An object is sent as JSON; undefined drops the connection. */
export interface ServiceAnswer {
  status?: number;
  type?: string;
  /** The address of a redirect. */
  location?: string;
  body: unknown;
}

type Respond = (request: ServiceRequest) => ServiceAnswer | undefined | Promise<ServiceAnswer>;

/** Starts a stand-in for an outside service on a free loopback port, for tests. */
export async function startLocalService(respond: Respond) {
  const requests: ServiceRequest[] = [];
  const server = createServer(async (incoming, response) => {
    const { method = '', url: path = '', headers } = incoming;
    const request = { method, path, headers, body: (await buffer(incoming)).toString('latin1') };
    requests.push(request);
    const answer = await respond(request);
    if (!answer) return incoming.socket.destroy();
    const { status = 200, location, body } = answer;
    const text = typeof body === 'string' || Buffer.isBuffer(body) ? body : JSON.stringify(body);
    const type = answer.type ?? (text === body ? 'text/plain' : 'application/json');
    if (location) response.setHeader('Location', location);
    response.writeHead(status, { 'Content-Type': type }).end(text);
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests,
    async [Symbol.asyncDispose]() {
      server.closeAllConnections();
      server.close();
      await once(server, 'close');
    },
  };
}
