import { isIP } from 'node:net';
import { expect, test, vi } from 'vitest';
import { startLocalService } from '../../shared/testing/local-service.ts';
import { fetchFromService, fetchPublicly, isPublicAddress, publicLookup } from './public-fetch.ts';

test.each([
  ['93.184.216.34', true],
  ['2606:2800:220:1:248:1893:25c8:1946', true],
  ['127.0.0.1', false],
  ['10.1.2.3', false],
  ['169.254.169.254', false],
  ['100.64.0.1', false],
  ['198.18.0.7', true],
  ['198.19.255.254', true],
  ['198.51.100.1', false],
  ['0.0.0.0', false],
  ['::1', false],
  ['fd00::1', false],
  ['::ffff:192.168.1.1', false],
  ['64:ff9b::a00:1', false],
  ['64:ff9b::808:808', true],
])('%s is public: %s', (address, isPublic) => {
  expect(isPublicAddress(address)).toBe(isPublic);
});

const lookedUp = vi.hoisted(() => ({ addresses: [] as string[] }));
vi.mock('node:dns', async (importOriginal) => {
  const dns = await importOriginal<typeof import('node:dns')>();
  const lookup = (host: string, options: object, answer: (...found: unknown[]) => void) =>
    host === 'vpn.test'
      ? answer(
          null,
          lookedUp.addresses.map((address) => ({ address, family: isIP(address) })),
        )
      : dns.lookup(host, options, answer);
  return { ...dns, lookup };
});

test.each([
  [['198.18.0.7', 'fc00::7'], ['198.18.0.7']],
  [['93.184.216.34', 'fc00::7'], undefined],
  [['198.51.100.1', '198.18.0.7'], ['198.18.0.7']],
])('of the answers %j, %j are used', async (addresses, used) => {
  lookedUp.addresses = addresses;
  const found = await new Promise((done) => {
    publicLookup('vpn.test', { all: true }, (error, all) => done(error ? undefined : all));
  });
  expect(found).toEqual(used?.map((address) => expect.objectContaining({ address })));
});

test('an address on this computer is refused however it is written, and after a redirect', async () => {
  await using inside = await startLocalService(() => ({ body: 'secret' }));
  const { port } = new URL(inside.url);
  for (const host of ['127.0.0.1', 'localhost', '127.1', '0x7f000001', '[::ffff:127.0.0.1]']) {
    await expect(fetchPublicly(`http://${host}:${port}/`)).rejects.toMatchObject({
      cause: { code: 'ADDRESS_NOT_PUBLIC' },
    });
  }
  const redirect = { status: 302, location: `${inside.url}/next`, body: '' };
  await using service = await startLocalService(() => redirect);
  vi.stubEnv('MORLAVEX_FAL_QUEUE_URL', `${service.url}/queue`);
  await expect(fetchPublicly(`${service.url}/file`)).rejects.toThrow('fetch failed');
  vi.unstubAllEnvs();
  await expect(fetchFromService(service.url, `${service.url}/file`)).rejects.toThrow(
    'fetch failed',
  );
  expect(inside.requests).toEqual([]);
  const own = await fetchFromService(inside.url, `${inside.url}/file`);
  expect(await own.text()).toBe('secret');
  const order = { method: 'POST', body: '{}' };
  await expect(fetchFromService(service.url, service.url, order)).rejects.toThrow('fetch failed');
});
