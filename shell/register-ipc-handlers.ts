import { ipcMain } from 'electron';
import { createMessageRegistry } from '../server/ipc/message-registry.ts';
import { createMessageTelemetry } from '../server/ipc/message-telemetry.ts';
import { createNonChatProxyIpcHandlers } from '../server/ipc/non-chat-proxy-handlers.ts';
import { channels } from '../shared/page-bridge.ts';
import type { BackendProcess } from './backend-process.ts';
import type { PageAddress } from './page-address.ts';

interface Dependencies {
  page: PageAddress;
  backend: BackendProcess;
  windowToken: string;
  libraryDir: string;
  userDataFolder: string;
}

/** Lets the page's requests reach everything that answers them. */
export function registerIpcHandlers({ page, backend, windowToken }: Dependencies) {
  const registry = createMessageRegistry({
    telemetry: createMessageTelemetry(),
    onAuthRejected: () => {},
  });
  registry.register(
    createNonChatProxyIpcHandlers({
      getBackendAddress: async () => ({
        baseUrl: await backend.ensureBackendProcess(),
        windowToken,
      }),
    }),
  );

  ipcMain.handle(channels.request, (event, name: string, payload: unknown) => {
    if (!page.isSenderOf(event)) throw new Error('Only the page itself may ask the shell');
    return registry.request(name, payload);
  });
}
