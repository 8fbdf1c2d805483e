import { once } from 'node:events';
import { type AddressInfo, connect, createServer, type Socket } from 'node:net';
import { fetch, ProxyAgent } from 'undici';
import { expect, onTestFinished, test, vi } from 'vitest';
import { serveSmallWeb } from '../testing/small-web.ts';
import { startPublicProxy } from './public-proxy.ts';
import { userProxy } from './user-proxy.ts';

/** Resolves only one name, to this computer. */
vi.mock('./public-address.ts', async (original) => {
  const actual = await original<typeof import('./public-address.ts')>();
  const publicLookup: typeof actual.publicLookup = (host, _options, answer) =>
    answer(host === 'inside.example' ? actual.refusal(host) : new Error('No such name'), []);
  return { ...actual, publicLookup };
});

/** Starts a SOCKS proxy with a login ("ada", "s3cret"), which connects everything to one port. */
async function serveSocks(port: number) {
  const take = async (socket: Socket, length: number): Promise<Buffer> => {
    for (;;) {
      const bytes = socket.read(length);
      if (bytes) return bytes;
      await once(socket, 'readable');
    }
  };
  const server = createServer(async (socket) => {
    const [, methods = 0] = await take(socket, 2);
    await take(socket, methods);
    socket.write(Uint8Array.of(5, 2));
    const login = await take(socket, 2 + 3 + 1 + 6);
    const isAda = login.toString('latin1') === '\x01\x03ada\x06s3cret';
    socket.write(Uint8Array.of(1, isAda ? 0 : 1));
    const [, , , , length = 0] = await take(socket, 5);
    await take(socket, length + 2);
    socket.write(Uint8Array.of(5, 0, 0, 1, 0, 0, 0, 0, 0, 0));
    const onward = connect(port, '127.0.0.1');
    onward.pipe(socket).pipe(onward);
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => void server.close());
  return `socks5://ada:s3cret@127.0.0.1:${(server.address() as AddressInfo).port}`;
}

test.each(['http', 'socks'])(
  'through a %s proxy of the user, pages reach the web and nothing nearer',
  async (kind) => {
    const web = await serveSmallWeb(() => ({ body: 'Boats' }));
    onTestFinished(web.close);
    const port = Number(new URL(web.proxy).port);
    const proxy = await startPublicProxy(kind === 'http' ? web.proxy : await serveSocks(port));
    onTestFinished(proxy.close);
    for (const proxyTunnel of [true, false]) {
      const dispatcher = new ProxyAgent({ uri: proxy.url, proxyTunnel });
      const ask = (host: string) =>
        fetch(`http://${host}/a`, { dispatcher }).then(
          async (response) => (response.ok ? response.text() : 'refused'),
          () => 'refused',
        );
      expect(await ask('boats.example')).toBe('Boats');
      for (const host of ['inside.example', '192.168.1.1', '[::1]', 'localhost', 'printer']) {
        expect(await ask(host), host).toBe('refused');
      }
    }
    expect(web.asked).toEqual(['http://boats.example/a', 'http://boats.example/a']);
  },
);

test.each([
  [{ YTDLP_PROXY: 'a:1', HTTPS_PROXY: 'b:1' }, 'http://a:1'],
  [{ YTDLP_PROXY: '', https_proxy: 'socks5://c:1' }, 'socks5://c:1'],
  [{}, undefined],
])('%j names the proxy %s', (env, address) => {
  expect(userProxy({ env } as never)).toBe(address);
});
