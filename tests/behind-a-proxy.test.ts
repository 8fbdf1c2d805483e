/*
 * Puts a small HTTP proxy between the application and its sandbox and checks that requests for
 * accounts and for a provider pass through it. The application gets made-up host names, which the
 * proxy notes in `asked` before it sends the request on to the sandbox. The proxy has to listen
 * before `prepare` runs, because its port is only known then.
 */
import { once } from 'node:events';
import { createServer, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { signUp } from './kit/application.ts';
import { askShell } from './kit/ask-shell.ts';
import { runApplication } from './kit/run-application.ts';

/** The addresses that the network's proxy was asked for. */
const asked: string[] = [];
/** Passes everything on to the sandbox, whichever service is meant. */
const proxy = createServer((incoming, response) => {
  // A client sends a proxy the full address instead of a path, so it parses without a base.
  const { hostname, pathname, search } = new URL(incoming.url ?? '');
  asked.push(`${incoming.method} ${hostname}${pathname}`);
  const { method } = incoming;
  // Without the old host, Node fills in the sandbox's own.
  const { host: _, ...headers } = incoming.headers;
  const onward = request(running.profile.cloud.url + pathname + search, { method, headers });
  onward.on('response', (answer) => {
    response.writeHead(answer.statusCode ?? 502, answer.headers);
    answer.pipe(response);
  });
  incoming.pipe(onward);
});
beforeAll(async () => {
  proxy.listen(0, '127.0.0.1');
  await once(proxy, 'listening');
});
afterAll(() => void proxy.close());

const running = runApplication({
  isShared: true,
  prepare({ env }) {
    env.http_proxy = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`;
    env.no_proxy = '';
    env.APP_BACKEND_BASE_URL = 'http://accounts.example';
    env.MORLAVEX_KIE_API_URL = 'http://kie.example';
  },
});

test('where the web is only reached through a proxy, accounts and services are too', async () => {
  const { window } = running.application;
  await signUp(window);
  expect(asked).toContain('POST accounts.example/auth/firebase/session');
  await askShell(window, 'validate-keys', { providerId: 'kie', keys: { KIE_API_KEY: 'key' } });
  expect(asked).toContainEqual(expect.stringContaining(' kie.example/'));
});
