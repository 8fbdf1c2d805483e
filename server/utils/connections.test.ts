/*
 * Checks which way requests take: through a proxy or directly, under which name, and with which
 * certificates. Small servers on the loopback interface play the service and the proxy, and the
 * environment variables point to them. Two tests run a program in a process of its own, because
 * they replace `process.send` or change how the whole process connects; they judge it by what it
 * prints.
 */
import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { createServer as createHttpProxy, request } from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo, Server } from 'node:net';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { fetch } from 'undici';
import { expect, onTestFinished, test, vi } from 'vitest';
import { sentenceOf } from '../../shared/failure-text.ts';
import { wasUnreachable } from '../../shared/services/paid-request.ts';
import { createConnections } from './connections.ts';

/**
 * Port 0 lets the system choose a free port. The result has no scheme, so each test adds the one
 * it needs.
 */
async function listen(server: Server) {
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => void server.close());
  return `127.0.0.1:${(server.address() as AddressInfo).port}`;
}

test('a service is reached through the proxy, and this computer without it', async () => {
  const service = await listen(
    createHttpProxy(({ headers }, response) => void response.end(`asked for ${headers.host}`)),
  );
  const asked: (string | undefined)[] = [];
  // This proxy sends each request to the one service, whatever host was asked for. The headers go
  // along unchanged, so the service still sees the original Host.
  const proxy = await listen(
    createHttpProxy((incoming, response) => {
      asked.push(incoming.url);
      const [hostname, port] = service.split(':');
      const { method, headers } = incoming;
      request({ hostname, port, method, headers }, (answer) => answer.pipe(response)).end();
    }),
  );
  vi.stubEnv('http_proxy', proxy);
  // Emptied so that an exception set on the machine running the test can't lead around the proxy.
  vi.stubEnv('no_proxy', '');
  onTestFinished(() => void vi.unstubAllEnvs());
  const dispatcher = createConnections();
  const ask = async (address: string) => (await fetch(address, { dispatcher })).text();
  expect(await ask('http://service.example/status')).toBe('asked for service.example');
  expect(await ask(`http://${service}/status`)).toBe(`asked for ${service}`);
  // The second address is missing here because a loopback host is reached directly.
  expect(asked).toEqual(['http://service.example/status']);

  // The proxy is still set, so `refuse` is asked before the request goes out. `fetch` wraps its
  // error, which is why the message is found in `cause`.
  const careful = createConnections({}, async () => new Error('Not there'));
  await expect(fetch('http://service.example', { dispatcher: careful })).rejects.toMatchObject({
    cause: { message: 'Not there' },
  });
});

test('the refusal of a proxy is told as what it is', async () => {
  const server = createHttpProxy();
  // An https address makes the client ask for a tunnel with CONNECT, and this proxy refuses each
  // one.
  server.on('connect', (_request, socket) => {
    socket.end('HTTP/1.1 403 Forbidden\r\nContent-Length: 0\r\n\r\n');
  });
  vi.stubEnv('https_proxy', await listen(server));
  vi.stubEnv('no_proxy', '');
  onTestFinished(() => void vi.unstubAllEnvs());
  const refused = fetch('https://service.example', { dispatcher: createConnections() });
  // The rejection becomes a value, so that two checks can look at the same error.
  const error = await refused.catch((reason) => reason);
  expect(sentenceOf(error)).toContain('The proxy of this network refuses it.');
  // A refused tunnel means that the service never got the request, so it counts as unreachable.
  expect(wasUnreachable(error)).toBe(true);
});

test('services hear the name and version of the application, unless a request gives another', async () => {
  const service = await listen(
    createHttpProxy(({ headers }, response) => void response.end(headers['user-agent'])),
  );
  const dispatcher = createConnections();
  const ask = async (headers = {}) =>
    (await fetch(`http://${service}`, { dispatcher, headers })).text();
  expect(await ask()).toMatch(/^Morlavex\/\d+\.\d+\.\d+$/);
  expect(await ask({ 'User-Agent': 'Mozilla/5.0' })).toBe('Mozilla/5.0');
});

test('a proxy that is away is passed over, as the window does', async () => {
  const living = await listen(createHttpProxy());
  // The replaced `process.send` plays the window: it answers each question at once with the
  // current value of `found`. Port 1 stands for a proxy that is away.
  const program = `
    import { findProxy, followProxiesOfWindow } from ${JSON.stringify(new URL('./find-proxy.ts', import.meta.url).href)};
    let found;
    process.send = ({ findProxyFor: proxyFor }) => process.emit('message', { proxyFor, found });
    followProxiesOfWindow();
    for (found of ['PROXY 127.0.0.1:1; PROXY ${living}; DIRECT', 'PROXY 127.0.0.1:1; DIRECT', 'PROXY 127.0.0.1:1']) {
      console.log(String(await findProxy('https://service.example')));
    }
    process.exit();
  `;
  const args = ['--input-type=module', '--eval', program];
  const { stdout } = await promisify(execFile)(process.execPath, args);
  // In turn: the dead proxy is skipped for the living one; DIRECT after a dead one means no proxy;
  // a dead one without an alternative is still returned.
  expect(stdout.trim().split('\n')).toEqual([
    `http://${living}`,
    'undefined',
    'http://127.0.0.1:1',
  ]);
});

/**
 * One file holds both the private key and the certificate, so it is passed for both below.
 */
const CERTIFICATE = join(import.meta.dirname, '../../tests/fixtures/loopback.pem');

// Elsewhere a test can't give the system a certificate.
test.runIf(process.platform === 'linux')(
  'a certificate that only the system knows is trusted',
  async () => {
    const key = readFileSync(CERTIFICATE);
    const service = await listen(
      createServer({ key, cert: key }, (_request, response) => void response.end('inspected')),
    );
    // Asks the same address before and after routeAllRequests, so the first answer proves that
    // Node alone doesn't trust the certificate.
    const program = `
      import { routeAllRequests } from ${JSON.stringify(new URL('./connections.ts', import.meta.url).href)};
      const ask = () => fetch('https://${service}').then((answer) => answer.text(), ({ cause }) => cause.code);
      const before = await ask();
      routeAllRequests();
      console.log(before, await ask());
      process.exit();
    `;
    // SSL_CERT_FILE presents the certificate as the system's. NODE_EXTRA_CA_CERTS is emptied, as
    // it could make Node trust it from the start.
    const { stdout } = await promisify(execFile)(
      process.execPath,
      ['--input-type=module', '--eval', program],
      { env: { ...process.env, NODE_EXTRA_CA_CERTS: '', SSL_CERT_FILE: CERTIFICATE } },
    );
    expect(stdout.trim()).toBe('DEPTH_ZERO_SELF_SIGNED_CERT inspected');
  },
);
