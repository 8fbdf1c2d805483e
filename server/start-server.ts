import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Express } from 'express';

const DEFAULT_REQUEST_TIMEOUT_MS = 25 * 60_000;
/** The address of a file that comes holds its prompt, where one letter may take nine. */
const LARGEST_HEADERS = 1024 ** 2;

/** Listens on the loopback interface only; the shell waits for the line printed once it does. */
export function startServer(app: Express, port: number): Server {
  if (!Number.isInteger(port) || port < 0 || port > 65535) {
    throw new Error('PORT must be a number from 0 to 65535.');
  }
  const server = createServer({ maxHeaderSize: LARGEST_HEADERS }, app);
  // A generation waits for its provider inside one request.
  const timeout = Number(process.env.MORLAVEX_REQUEST_TIMEOUT_MS) || DEFAULT_REQUEST_TIMEOUT_MS;
  server.requestTimeout = timeout;
  server.headersTimeout = timeout + 5000;
  server.keepAliveTimeout = timeout;
  server.timeout = timeout;
  return server.listen(port, '127.0.0.1', () => {
    const bound = (server.address() as AddressInfo).port;
    const url = `http://localhost:${bound}`;
    console.log(`Backend server running on ${url}`);
    process.send?.({ port: bound, url });
  });
}
