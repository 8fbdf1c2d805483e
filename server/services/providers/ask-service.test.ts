/*
 * Checks with two local servers that requests aren't led on by a redirect. One answers with a 307
 * that points to the other, and the three ways of sending must all reject.
 */
import { expect, test, vi } from 'vitest';
import { startLocalService } from '../../../shared/testing/local-service.ts';
import { generateOpenAIImage } from '../openai/index.ts';
import { askService, sendToService } from './ask-service.ts';

test('no service can redirect an order into the local network', async () => {
  await using inside = await startLocalService(() => ({ body: { data: 'secret' } }));
  const redirect = { status: 307, location: `${inside.url}/admin`, body: '' };
  await using service = await startLocalService(() => redirect);
  vi.stubEnv('MORLAVEX_OPENAI_API_URL', service.url);
  const body = { prompt: 'A fox' };
  await expect(askService(service.url, { apiKey: 'key', headers: {}, body })).rejects.toThrow();
  await expect(sendToService(service.url, {})).rejects.toThrow();
  await expect(generateOpenAIImage({ apiKey: 'key', ...body })).rejects.toThrow();
  vi.unstubAllEnvs();
  // Shows that the requests did reach the first server, so the rejections came after its redirect
  // and not from a failed connection.
  expect(service.requests.map(({ method }) => method)).toEqual(['POST', 'GET', 'POST']);
  expect(inside.requests).toEqual([]);
});
