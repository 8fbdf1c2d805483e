import { join } from 'node:path';
import { startCloud } from '../sandbox/cloud/server.ts';
import { startGateway } from '../sandbox/gateway/server.ts';
import { cloudBaseUrl } from '../server/utils/cloud-base-url.ts';

/**
 * Starts a server on a port beside that of the backend, or on another one if that is taken. A page that stays
 * open while everything is started anew finds it there again.
 */
function onOwnPort<Server>(distance: number, start: (port: number) => Promise<Server>) {
  const port = Number(process.env.PORT || 3001);
  return start(port && port + distance).catch(() => start(0));
}

/** Starts the sandbox in place of the maker's cloud, unless an account service is configured. */
export async function startCloudUnlessConfigured() {
  if (cloudBaseUrl()) return undefined;
  const dataDir = process.env.MORLAVEX_SANDBOX_DATA || join(import.meta.dirname, '../.sandbox');
  const gateway = await onOwnPort(1, (port) => startGateway({ port, dataDir }));
  const gatewayUrl = gateway.url;
  const cloud = await onOwnPort(2, (port) => startCloud({ port, dataDir, gatewayUrl }));
  Object.assign(process.env, cloud.settings);
  console.log(
    'No account service is configured: the sandbox stands in. Any e-mail address signs in.',
  );
  return { close: () => Promise.all([cloud.close(), gateway.close()]) };
}
