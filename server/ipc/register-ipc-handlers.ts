/*
 * Wires the page's requests to the services that answer them. registerIpcHandlers merges groups of
 * handlers into one object and gives it to createMessageRegistry, together with the telemetry that
 * one of the handlers also reads. The account handlers work through the session holder: a
 * bootstrap stores managed credentials there before handing them to the shell, and restoring
 * another account clears them first. Library handlers use paths derived from libraryDir, while
 * drafts, the account cache and the note of the save folder lie under userDataFolder.
 */
import { join } from 'node:path';
import type { Handlers } from '../../shared/ipc-contracts.ts';
import { createDraftStore } from '../services/library/draft-store.ts';
import { mediaFoldersOf } from '../services/library/library-dir.ts';
import { createMediaSources } from '../services/library/media-source.ts';
import { createWorkflowNodeSanitizer } from '../services/library/workflow-node-sanitizer.ts';
import { clearManagedProviderCredentials } from '../services/providers/managed-provider-credentials.ts';
import { createAccountBridgeHandlers } from './account-bridge-handlers.ts';
import { createAccountCallbacks } from './account-callbacks.ts';
import { createDesktopHandlers, selectDocumentFiles } from './desktop-handlers.ts';
import type { SessionHolder } from './held-session.ts';
import type { ImageTools } from './image-tools/index.ts';
import { createLibraryAssetIpcHandlers } from './library-asset-handlers.ts';
import { createLinkImportIpcHandlers } from './link-import-handlers.ts';
import { createLocalAccountCache } from './local-account-cache.ts';
import type { ManagedGenerations } from './managed-generations.ts';
import { createMessageRegistry, mergeHandlers, unknownRequest } from './message-registry.ts';
import { createMessageTelemetry } from './message-telemetry.ts';
import { createNonChatProxyIpcHandlers } from './non-chat-proxy-handlers.ts';
import type { OutsideAgents } from './outside-agents.ts';
import type { ShellServices } from './process-services.ts';
import { createProjectDocumentHandlers } from './project-document-handlers.ts';
import { createSaveFolder } from './save-folder.ts';
import { createWorkflowBlueprintIpcHandlers } from './workflow-blueprint-handlers.ts';

interface Dependencies {
  shell: ShellServices;
  session: SessionHolder;
  managedGenerations: ManagedGenerations;
  imageTools: ImageTools;
  libraryDir: string;
  userDataFolder: string;
  outsideAgentHandlers: OutsideAgents['handlers'];
}

/** Creates all handlers for requests of the page. */
export function registerIpcHandlers({
  shell,
  session,
  managedGenerations,
  imageTools,
  libraryDir,
  userDataFolder,
  outsideAgentHandlers,
}: Dependencies) {
  const account = createAccountCallbacks({
    session,
    workflowsDir: join(libraryDir, 'workflows'),
    cache: createLocalAccountCache(join(userDataFolder, 'local-account.json')),
    // Startup doesn't wait for the trace: void drops the promise, and the empty catch keeps a
    // failed trace from becoming an unhandled rejection.
    traceStartup: (stage) => void shell.traceStartup({ stage }).catch(() => {}),
  });

  // Empties the session before it asks the shell, so that no owner is named there while the shell
  // is still working or if its call fails. Returning the shell's answer lets callers wait for it.
  function onClearManagedCredentials() {
    session.change({ managed: undefined });
    return shell.clearCredentials();
  }

  const telemetry = createMessageTelemetry();
  // The type requires a handler for every request.
  const handlers: Handlers = mergeHandlers(
    {
      'telemetry-snapshot': () => telemetry.snapshot(),
      'development-account': developmentAccount,
    },
    createNonChatProxyIpcHandlers({
      getBackendAddress: shell.backendAddress,
      managedGenerations,
    }),
    imageTools.handlers,
    createAccountBridgeHandlers({
      ...account,
      // Stands after the spread of account because the later key wins: this function wraps the
      // callback of the same name. If the session belongs to 'a' and 'b' is restored, the
      // credentials are cleared, and that is awaited, before 'b' is restored. With 'a' again, or
      // without an owner, nothing is cleared.
      async onRestoreLocalAccount(firebaseUid) {
        const owner = session.current.managed?.payload?.user?.firebaseUid;
        if (owner && owner !== firebaseUid) {
          clearManagedProviderCredentials();
          await onClearManagedCredentials();
        }
        return account.onRestoreLocalAccount(firebaseUid);
      },
      onManagedProviderBootstrap(payload, context) {
        const managed = { payload, context };
        session.change({ managed });
        return shell.handOverCredentials(managed);
      },
      onClearManagedCredentials,
      openExternal: (url) => shell.openOutside({ url }),
      // Reads the session at each call instead of once, so that an address set later is used.
      getBackendBaseUrl: () => session.current.cloudBaseUrl,
      setBackendBaseUrl: (cloudBaseUrl) => session.change({ cloudBaseUrl }),
    }),
    createLibraryAssetIpcHandlers(mediaFoldersOf(libraryDir)),
    createWorkflowBlueprintIpcHandlers({
      libraryDir,
      drafts: createDraftStore(join(userDataFolder, 'drafts')),
      sanitizeNodes: createWorkflowNodeSanitizer(mediaFoldersOf(libraryDir)),
      getActiveAccount: account.getActiveAccount,
    }),
    createProjectDocumentHandlers({
      libraryDir,
      getActiveAccount: account.getActiveAccount,
      selectDocumentFiles: (extensions) => selectDocumentFiles(shell, extensions),
    }),
    createLinkImportIpcHandlers(mediaFoldersOf(libraryDir), shell),
    outsideAgentHandlers,
    createDesktopHandlers({
      shell,
      mediaSources: createMediaSources(libraryDir),
      saveFolder: createSaveFolder(join(userDataFolder, 'save-folder.json')),
    }),
  );
  return createMessageRegistry({ handlers, telemetry });
}

/**
 * Reads the environment at each request. In production the request fails with the error that
 * unknownRequest makes for its name; elsewhere a variable that isn't set becomes an empty string.
 */
function developmentAccount() {
  if (process.env.APP_ENV === 'production') throw unknownRequest('development-account');
  return {
    email: process.env.APP_DEVELOPMENT_EMAIL ?? '',
    password: process.env.APP_DEVELOPMENT_PASSWORD ?? '',
  };
}
