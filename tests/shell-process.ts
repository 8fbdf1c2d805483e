/*
 * Joins the message handlers to a backend and serves them over standard input and output. Each
 * line read becomes a request to the registry, whose handlers ask for the backend's address when
 * they need it, and the envelope goes back under the same id.
 */
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { createAccountBridgeHandlers } from '../server/ipc/account-bridge-handlers.ts';
import { createManagedGenerations } from '../server/ipc/managed-generations.ts';
import { createMessageRegistry } from '../server/ipc/message-registry.ts';
import { createMessageTelemetry } from '../server/ipc/message-telemetry.ts';
import { createNonChatProxyIpcHandlers } from '../server/ipc/non-chat-proxy-handlers.ts';
import { spawnBackend } from '../shell/backend-command.ts';
import { createBackendProcess } from '../shell/backend-process.ts';

/**
 * The shell's answers without its window: takes `[id, message, payload]` as lines of JSON, and
 * writes `[id, envelope]`, and `["backend", pid]` for each backend that it starts. With the address
 * of another backend it starts none.
 */
const [userDataFolder = '', outsideAddress] = process.argv.slice(2);
const libraryDir = join(userDataFolder, 'library');
const write = (line: unknown[]) => process.stdout.write(`${JSON.stringify(line)}\n`);

const capabilityToken = 'capability-of-the-test';
const windowToken = 'window-of-the-test';
const backend = createBackendProcess({
  outsideAddress,
  capabilityToken,
  spawnBackend() {
    const child = spawnBackend({
      ...{ isPackaged: false, applicationFolder: join(import.meta.dirname, '..') },
      ...{ resourcesFolder: '', userDataFolder, libraryDir, capabilityToken, windowToken },
    });
    // Standard output carries only the lines of JSON, so the backend's own words go to the error
    // stream. Mixed in, they would break the reader's parsing.
    child.stdout.pipe(process.stderr);
    write(['backend', child.pid]);
    return child;
  },
});

const registry = createMessageRegistry({
  telemetry: createMessageTelemetry(),
  onAuthRejected: () => {},
});
registry.register(
  createAccountBridgeHandlers(
    outsideAddress ? {} : { onManagedProviderBootstrap: backend.onManagedProviderBootstrap },
  ),
);
registry.register(
  createNonChatProxyIpcHandlers({
    getBackendAddress: async () => ({
      baseUrl: await backend.ensureBackendProcess(),
      windowToken,
    }),
    managedGenerations: createManagedGenerations(libraryDir, { videoPollIntervalMs: 100 }),
  }),
);

for await (const line of createInterface({ input: process.stdin })) {
  const [id, name, payload] = JSON.parse(line);
  // Not awaited, so a slow request doesn't hold up the next one. Answers may therefore come in
  // another order, and the id tells which is which.
  registry.request(name, payload).then((envelope) => write([id, envelope]));
}
// Reached when the input closes. Whatever is still running doesn't keep the process alive.
process.exit();
