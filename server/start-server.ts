import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Express } from 'express';

const DEFAULT_REQUEST_TIMEOUT_MS = 25 * 60_000;
/** Uploads carry their prompt in the URL, where one letter can take nine characters. */
const LARGEST_HEADERS = 1024 ** 2;

/**
 * Starts the server on the loopback interface only. The shell waits for the line that it prints; a person
 * with a browser reads the address there, with the key that lets them in.
 */
export function startServer(app: Express, port: number, browserKey?: string): Server {
  if (!Number.isInteger(port) || port < 0 || port > 65535) {
    throw new Error('PORT must be a number from 0 to 65535.');
  }
  const server = createServer({ maxHeaderSize: LARGEST_HEADERS }, app);
  // A generation's request stays open until the provider has finished.
  const timeout = Number(process.env.MORLAVEX_REQUEST_TIMEOUT_MS) || DEFAULT_REQUEST_TIMEOUT_MS;
  server.requestTimeout = timeout;
  server.headersTimeout = timeout + 5000;
  server.keepAliveTimeout = timeout;
  server.timeout = timeout;
  return server.listen(port, '127.0.0.1', () => {
    const bound = (server.address() as AddressInfo).port;
    if (browserKey) {
      // Another user of this computer could answer at "localhost", which is also `::1`, and would get the
      // key. The console would leave it out, as it does in logs.
      process.stdout.write(`Open Morlavex at http://127.0.0.1:${bound}/?key=${browserKey}\n`);
      return;
    }
    const url = `http://localhost:${bound}`;
    console.log(`Backend server running on ${url}`);
    process.send?.({ port: bound, url });
  });
}
