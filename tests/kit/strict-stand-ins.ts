import { afterAll, vi } from 'vitest';
import { refuseManagedOrder } from '../../sandbox/gateway/google-rules.ts';
import { messageOf } from '../../shared/failure.ts';
import { startProviderSandbox } from './provider-sandbox.ts';

const { PIXEL } = vi.hoisted(() => ({
  PIXEL: Buffer.from(
    'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
    'base64',
  ),
}));

/**
 * Makes the stand-ins answer with a single pixel, because drawing thousands of results takes too long.
 */
vi.mock('../../sandbox/gateway/pictures.ts', async (importOriginal) => {
  const draw = async () => PIXEL;
  const drawn = { drawPicture: draw, drawScene: draw, drawCaption: draw };
  return { ...(await importOriginal<object>()), ...drawn };
});
vi.mock('../../sandbox/providers/studio.ts', async (importOriginal) => {
  const { openStudio, ...others } =
    await importOriginal<typeof import('../../sandbox/providers/studio.ts')>();
  const openIdleStudio = (folder: string) => {
    const studio = openStudio(folder);
    const files = [studio.keep(PIXEL, 'image/png')];
    const order = () => () => ({ status: 'completed', files });
    return { ...studio, paint: order, film: order };
  };
  return { ...others, openStudio: openIdleStudio };
});

const { fetch: send } = globalThis;
const { url, settings, close } = await startProviderSandbox();
afterAll(close);
for (const [name, value] of Object.entries(settings)) vi.stubEnv(name, value);

/** The address of the Morlavex account's gateway, for orders that are only checked. */
export const GATEWAY = 'https://gateway.test';

/**
 * The error with which a service's stand-in refuses the fields of an order. Undefined if it accepts
 * them.
 */
export async function refusalOf(address: string, { method, headers, body }: RequestInit) {
  if (address.startsWith(GATEWAY) && typeof body === 'string') {
    try {
      return refuseManagedOrder(address, JSON.parse(body));
    } catch (error) {
      return messageOf(error);
    }
  }
  if (!address.startsWith(url)) return undefined;
  const { status, text } = await send(address, { method, headers, body }).then(
    async (response) => ({ status: response.status, text: await response.text() }),
  );
  return [400, 415, 422].includes(status) ? text : undefined;
}
