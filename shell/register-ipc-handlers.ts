/*
 * Puts together the handlers for the page's requests in one registry and returns only the function
 * that answers them. The account callbacks come first, because the registry needs one of them for
 * rejected sign-ins and the account and blueprint handlers use others. Each group is given the
 * folders, backend functions or Electron objects it works with.
 */
import { join } from 'node:path';
import { ClipboardItem, clipboard, dialog, systemPreferences } from 'electron';
import { createAccountBridgeHandlers } from '../server/ipc/account-bridge-handlers.ts';
import { createAccountCallbacks } from '../server/ipc/account-callbacks.ts';
import { createDesktopHandlers } from '../server/ipc/desktop-handlers.ts';
import { createLocalAccountCache } from '../server/ipc/local-account-cache.ts';
import { createManagedGenerations } from '../server/ipc/managed-generations.ts';
import { createLibraryAssetIpcHandlers } from '../server/ipc/media-handlers.ts';
import { createMessageRegistry } from '../server/ipc/message-registry.ts';
import { createMessageTelemetry } from '../server/ipc/message-telemetry.ts';
import { createNonChatProxyIpcHandlers } from '../server/ipc/non-chat-proxy-handlers.ts';
import { createWorkflowBlueprintIpcHandlers } from '../server/ipc/workflow-blueprint-handlers.ts';
import { createDraftStore } from '../server/services/draft-store.ts';
import { createMediaSources } from '../server/services/media-source.ts';
import { createWorkflowNodeSanitizer } from '../server/services/workflow-node-sanitizer.ts';
import { mediaFoldersOf } from '../server/utils/library-dir.ts';
import type { BackendProcess } from './backend-process.ts';
import { openOutside } from './open-outside.ts';
import { traceStartup } from './startup-trace.ts';

/**
 * The two folders have different contents: workflows and media are in the library, while the
 * account cache and the drafts are kept with the user's data.
 */
interface Dependencies {
  backend: BackendProcess;
  windowToken: string;
  libraryDir: string;
  userDataFolder: string;
}

/**
 * Derived from the function, so the type follows whatever is returned there.
 */
export type PageHandlers = ReturnType<typeof registerIpcHandlers>;

/** Everything that answers the page's requests. */
export function registerIpcHandlers({
  backend,
  windowToken,
  libraryDir,
  userDataFolder,
}: Dependencies) {
  const account = createAccountCallbacks({
    workflowsDir: join(libraryDir, 'workflows'),
    cache: createLocalAccountCache(join(userDataFolder, 'local-account.json')),
    traceStartup,
  });
  // Lives only as long as this closure and is undefined until a handler sets it. The getter below
  // reads the variable at each call, so it sees later changes.
  let cloudBaseUrl: string | undefined;

  const telemetry = createMessageTelemetry();
  const registry = createMessageRegistry({
    telemetry,
    onAuthRejected: account.onClearAuthenticatedAccount,
  });
  // This is the same telemetry object that the registry was given, and the snapshot is taken when
  // the request comes, not at registration.
  registry.register({ 'telemetry-snapshot': () => telemetry.snapshot() });
  registry.register(
    createNonChatProxyIpcHandlers({
      // The address is asked for at each call, so registering the handlers doesn't wait for the
      // backend process.
      getBackendAddress: async () => ({
        baseUrl: await backend.ensureBackendProcess(),
        windowToken,
      }),
      managedGenerations: createManagedGenerations(libraryDir),
    }),
  );

  // The account callbacks are spread first, so an entry named below would win over one of the same
  // name.
  registry.register(
    createAccountBridgeHandlers({
      ...account,
      onManagedProviderBootstrap: backend.onManagedProviderBootstrap,
      onClearManagedCredentials: backend.onClearManagedCredentials,
      openExternal: openOutside,
      getBackendBaseUrl: () => cloudBaseUrl,
      setBackendBaseUrl: (baseUrl) => {
        cloudBaseUrl = baseUrl;
      },
    }),
  );

  // The blueprint handlers' sanitizer gets its folders from the same function, so both work from
  // the same media folders.
  registry.register(createLibraryAssetIpcHandlers(mediaFoldersOf(libraryDir)));
  registry.register(
    createWorkflowBlueprintIpcHandlers({
      libraryDir,
      drafts: createDraftStore(join(userDataFolder, 'drafts')),
      sanitizeNodes: createWorkflowNodeSanitizer(mediaFoldersOf(libraryDir)),
      getActiveAccount: account.getActiveAccount,
    }),
  );

  registry.register(
    createDesktopHandlers({
      dialog,
      clipboard,
      ClipboardItem,
      systemPreferences,
      mediaSources: createMediaSources(libraryDir),
    }),
  );

  // The registry itself stays inside, so callers can send requests but can't add handlers.
  return { request: registry.request };
}
