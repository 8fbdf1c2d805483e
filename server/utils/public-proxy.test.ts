import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { fetch, ProxyAgent } from 'undici';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startPublicProxy } from './public-proxy.ts';

vi.mock('./public-address.ts', async (original) => ({
  ...(await original<object>()),
  publicLookup: (_host: string, _options: object, callback: (...found: unknown[]) => void) =>
    callback(null, [{ address: '127.0.0.1', family: 4 }]),
}));

test.each([
  ['calls its answer anything', 'HTTP/1.1 000 No\r\nContent-Length: 0\r\n\r\n', 502],
  ['stops in the middle', 'HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nabc', 'cut off'],
])('a server that %s harms nobody', async (_, answer, result) => {
  const server = createServer((socket) => {
    socket.on('error', () => {}).once('data', () => socket.end(answer));
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => void server.close());
  const proxy = await startPublicProxy();
  onTestFinished(proxy.close);
  const { port } = server.address() as AddressInfo;
  const dispatcher = new ProxyAgent({ uri: proxy.url, proxyTunnel: false });
  const asking = fetch(`http://boats.example:${port}/`, { dispatcher }).then(async (response) => {
    await response.text();
    return response.status;
  });
  expect(await asking.catch(() => 'cut off')).toBe(result);
});
