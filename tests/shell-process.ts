import { createInterface } from 'node:readline';
import { createAccountBridgeHandlers } from '../server/ipc/account-bridge-handlers.ts';
import { createManagedGenerations } from '../server/ipc/managed-generations.ts';
import { createMessageRegistry } from '../server/ipc/message-registry.ts';
import { createMessageTelemetry } from '../server/ipc/message-telemetry.ts';
import { createNonChatProxyIpcHandlers } from '../server/ipc/non-chat-proxy-handlers.ts';

/**
 * The shell's answers without its window: takes `[id, message, payload]` as lines of JSON, and
 * writes `[id, envelope]`. There is no backend, so the address leads nowhere.
 */
const [libraryDir = '', backendUrl = ''] = process.argv.slice(2);

const registry = createMessageRegistry({
  telemetry: createMessageTelemetry(),
  onAuthRejected: () => {},
});
registry.register(createAccountBridgeHandlers({}));
registry.register(
  createNonChatProxyIpcHandlers({
    getBackendAddress: async () => ({ baseUrl: backendUrl, windowToken: '' }),
    managedGenerations: createManagedGenerations(libraryDir, { videoPollIntervalMs: 100 }),
  }),
);

for await (const line of createInterface({ input: process.stdin })) {
  const [id, name, payload] = JSON.parse(line);
  registry.request(name, payload).then((envelope) => {
    process.stdout.write(`${JSON.stringify([id, envelope])}\n`);
  });
}
process.exit();
