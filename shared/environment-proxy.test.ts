/*
 * Checks which proxy the environment gives an address, and which hosts are reached without one.
 */
import { expect, test } from 'vitest';
import { proxyOfEnvironment } from './environment-proxy.ts';

const env = {
  HTTPS_PROXY: 'proxy.example:8080',
  http_proxy: 'socks5://127.0.0.1:1080',
  NO_PROXY: 'intranet.example, .lan,10.0.0.1:80',
};

test.each([
  ['https://api.example/v1', 'http://proxy.example:8080'],
  ['http://api.example', 'socks5://127.0.0.1:1080'],
  ['https://intranet.example', undefined],
  ['https://wiki.intranet.example:8443', undefined],
  ['https://notintranet.example', 'http://proxy.example:8080'],
  ['http://nas.lan', undefined],
  ['http://10.0.0.1', undefined],
])('%s goes through %s', (address, proxy) => {
  expect(proxyOfEnvironment(address, env)).toBe(proxy);
  expect(proxyOfEnvironment(address, { ...env, NO_PROXY: '*' })).toBeUndefined();
  expect(proxyOfEnvironment(address, {})).toBeUndefined();
});
