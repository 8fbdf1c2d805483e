import { join } from 'node:path';
import { startCloud } from '../sandbox/cloud/server.ts';
import { startGateway } from '../sandbox/gateway/server.ts';
import { cloudBaseUrl } from '../server/utils/cloud-base-url.ts';

/** Starts the sandbox in place of the maker's cloud, unless an account service is configured. */
export async function startCloudUnlessConfigured() {
  if (cloudBaseUrl()) return undefined;
  const dataDir = process.env.MORLAVEX_SANDBOX_DATA || join(import.meta.dirname, '../.sandbox');
  const gateway = await startGateway({ dataDir });
  const cloud = await startCloud({ dataDir, gatewayUrl: gateway.url });
  Object.assign(process.env, cloud.settings);
  console.log(
    'No account service is configured: the sandbox stands in. Any e-mail address signs in.',
  );
  return { close: () => Promise.all([cloud.close(), gateway.close()]) };
}
