/*
 * Checks where Google requests and the key end up. Small servers on this computer play Google, a
 * foreign host or a proxy and record what arrives, so the assertions can look at requests as they
 * were received. Setting the environment variable for Google's address makes such a server's
 * origin count as Google's. The stubs are undone after each test, because the code under test
 * reads the environment anew with each request.
 */
import { once } from 'node:events';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { fetchResult } from '../providers/fetch-result.ts';
import { mediaOfTask } from '../providers/task-media.ts';
import { fetchGoogleApi, locateResult, withKey } from './google-api.ts';

afterEach(() => vi.unstubAllEnvs());

/** Answers with a redirect to the address that `lead` returns, or else with "arrived". */
async function startHost(lead: (request: IncomingMessage) => [number, string] | undefined) {
  const requests: Pick<IncomingMessage, 'method' | 'url' | 'headers'>[] = [];
  const server = createServer((request, response) => {
    const { method, url, headers } = request;
    requests.push({ method, url, headers });
    // Drains the body, which is not looked at here, so that the request can end.
    request.resume();
    const [status, location] = lead(request) ?? [];
    if (location) response.writeHead(status!, { location }).end();
    else response.end('arrived');
  });
  // Port 0 lets the system pick a free port, which is known only once the server is listening.
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => {
    server.close();
    // `close` alone only stops new connections and would wait for those that the client keeps
    // alive.
    server.closeAllConnections();
  });
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, requests };
}

/**
 * The key's header is in mixed case although the code removes it by a lower-case name. The body is
 * two bytes long, which the content length at /far confirms.
 */
const post = {
  method: 'POST',
  headers: { 'X-Goog-Api-Key': 'secret', 'Content-Type': 'application/json' },
  body: '{}',
};

test('the key goes to no foreign host, neither at once nor by a redirect', async () => {
  const foreign = await startHost(() => undefined);
  // The chain is /near, /far and then the foreign /caught. The 307 must keep method and body, the
  // 303 must turn the request into a GET without a body.
  const google = await startHost(({ url }) =>
    url === '/near' ? [307, '/far'] : url === '/far' ? [303, `${foreign.url}/caught`] : undefined,
  );
  vi.stubEnv('MORLAVEX_GEMINI_API_URL', `${google.url}/`);
  // Without the second variable, a local address that isn't Google's is refused, as it isn't
  // public.
  await expect(fetchGoogleApi(`${foreign.url}/inside`)).rejects.toThrow('fetch failed');
  // Treats this computer's addresses as public ones.
  vi.stubEnv('MORLAVEX_FOREIGN_URL', foreign.url);

  expect(await (await fetchGoogleApi(`${google.url}/near`, post)).text()).toBe('arrived');
  await fetchGoogleApi(`${foreign.url}/asked`, { headers: post.headers });
  await fetchGoogleApi(withKey(`${foreign.url}/file?alt=media`, 'secret'));
  expect(google.requests).toMatchObject([
    { method: 'POST', url: '/near', headers: { 'x-goog-api-key': 'secret' } },
    { method: 'POST', url: '/far', headers: { 'x-goog-api-key': 'secret', 'content-length': '2' } },
  ]);
  expect(foreign.requests[0]).toMatchObject({ method: 'GET', url: '/caught' });
  expect(foreign.requests[0]?.headers).not.toHaveProperty('content-type');
  // These are /caught, /asked and /file. The refused request for /inside never arrived.
  expect(foreign.requests).toHaveLength(3);
  expect(JSON.stringify(foreign.requests)).not.toContain('secret');
});

// The refused addresses lack HTTPS, merely contain Google's domain, or end with its letters
// without the dot before them.
test.each([
  ['https://generativelanguage.googleapis.com/v1beta/files/a?key=old', true],
  ['https://storage.googleapis.com/a', true],
  ['http://generativelanguage.googleapis.com/a', false],
  ['https://googleapis.com.example.org/a', false],
  ['https://notgoogleapis.com/a', false],
])('whether %s gets the key: %s', (address, gets) => {
  expect(withKey(address, 'a&b').href.includes('key=a%26b')).toBe(gets);
});

test('five redirects are followed, and no sixth', async () => {
  // The number in the path is the count of redirects left: /5 leads through /4 to /0, which
  // answers. From /6, the answer of /1 is the sixth redirect and raises the error.
  const host = await startHost(({ url = '' }) => {
    const left = Number(url.slice(1));
    return left > 0 ? [302, `/${left - 1}`] : undefined;
  });
  vi.stubEnv('MORLAVEX_GEMINI_API_URL', host.url);
  expect((await fetchGoogleApi(`${host.url}/5`)).status).toBe(200);
  await expect(fetchGoogleApi(`${host.url}/6`)).rejects.toThrow(
    'Google API request exceeded redirect limit for 127.0.0.1',
  );
  expect((await fetchGoogleApi(`${host.url}/1`, { redirect: 'manual' })).status).toBe(302);
});

test('requests go through the proxy of the moment, whose password is not logged', async () => {
  const log = vi.spyOn(console, 'log').mockImplementation(() => {});
  const google = await startHost(() => undefined);
  const proxy = await startHost(() => undefined);
  vi.stubEnv('MORLAVEX_GOOGLE_API_PROXY_URL', proxy.url.replace('//', '//ada:secret@'));
  await fetchGoogleApi(`${google.url}/a`);
  const folder = temporaryFolder('google');
  vi.stubEnv('MORLAVEX_GEMINI_API_URL', google.url);
  // `fetchResult` does the download itself, so the proxy has to travel with the located result.
  const [film] = mediaOfTask('video', {
    status: 'success',
    ...(await locateResult(`${google.url}/film`, 'secret')),
  });
  await fetchResult('video', folder, film!, 'Google');
  vi.stubEnv('MORLAVEX_GOOGLE_API_PROXY_URL', '');
  await fetchGoogleApi(`${google.url}/c`);
  // The proxy answers by itself and forwards nothing, so Google's server sees only /c, sent after
  // the proxy setting was emptied.
  expect(proxy.requests.map(({ url }) => url)).toEqual([`${google.url}/a`, `${google.url}/film`]);
  expect(google.requests.map(({ url }) => url)).toEqual(['/c']);
  // Two requests used the proxy but there is one log line, because the agent is kept while its
  // address stays the same.
  expect(log.mock.calls.map(String)).toEqual([
    `[Google API] Routing direct fetch through provider proxy ${proxy.url.replace('//', '//***:***@')}/`,
  ]);
  log.mockRestore();
});
