import { isIP } from 'node:net';
import { expect, test, vi } from 'vitest';
import { isPublicAddress, publicLookup } from './public-address.ts';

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
