import { expect, test, vi } from 'vitest';
import { startLocalService } from '../../shared/testing/local-service.ts';
import { fetchFromService, fetchPublicly } from './public-fetch.ts';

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
