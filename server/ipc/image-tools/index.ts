/*
 * Connects the shared picture tools to the desktop application's library, account service and
 * keys. The shared code drives an edit and calls back here for the room on disk, a key, a repaired
 * key, the records of open edits and the saving of the result. `finishInterrupted` is held back
 * from the caller, because it runs when credentials arrive and takes up edits that were left open.
 */
import type { Person } from '../../../shared/managed-media/image-tools/image-tool-host.ts';
import { createImageTools as createTools } from '../../../shared/managed-media/image-tools/index.ts';
import { saveAssetHistoryItem } from '../../services/library/asset-history-store.ts';
import { mediaFoldersOf } from '../../services/library/library-dir.ts';
import { requireRoomForPicture } from '../../services/library/room-for-picture.ts';
import type { ManagedCredential } from '../../services/providers/managed-account/account-keys.ts';
import {
  getManagedProviderCredential,
  getManagedProviderPollingContext,
  onManagedCredentials,
  repairManagedProviderCredentials,
} from '../../services/providers/managed-provider-credentials.ts';
import { cloudBaseUrl } from '../../utils/cloud-base-url.ts';
import type { GetBaseUrl } from '../auth-backend.ts';
import { createLibraryMediaReader } from '../library-media-reader.ts';
import { managedMediaReceiver } from '../managed-media-relay.ts';
import { createOpenEdits } from './open-edits.ts';

/** An upscaled picture is several times as large as its source. */
const GROWTH = 4;

export type ImageTools = ReturnType<typeof createImageTools>;

/** The image editor's paid tools in the desktop application. Records and results are in the library. */
export function createImageTools(
  libraryDir: string,
  getCloudBaseUrl: GetBaseUrl,
  isConnected = () => true,
) {
  const folders = mediaFoldersOf(libraryDir);
  const baseUrl = () => cloudBaseUrl(getCloudBaseUrl());

  const { finishInterrupted, ...tools } = createTools({
    ...managedMediaReceiver('reve'),
    isConnected,
    cloudBaseUrl: baseUrl,
    userId: signedInUser,
    // Rejects before a use is reserved. A data URL of 3 million characters asks for 12 million,
    // and as base64 is a third longer than the picture's bytes, the real margin is wider than
    // `GROWTH`.
    prepare: ({ imageDataUrl }) =>
      requireRoomForPicture(folders.imagesDir, GROWTH * imageDataUrl.length),
    credentialFor: (model) => requireModel(model, getManagedProviderCredential('reve')),
    // Signs in as the `person` handed over, not as whoever is signed in by now. The model is
    // checked again, since the new key can come with another list.
    async repairCredential(model, person: Person) {
      const signIn = { ...person, backendBaseUrl: baseUrl() };
      const repaired = await repairManagedProviderCredentials({ scope: 'reve', ...signIn });
      return requireModel(model, repaired);
    },
    edits: createOpenEdits(libraryDir),
    save: (picture) =>
      saveAssetHistoryItem({ ...folders, ...picture, type: 'images', isPaid: true }),
    readLibraryAsset: createLibraryMediaReader(libraryDir),
  });

  onManagedCredentials(() => {
    // The async function turns a throw from either call into a rejection, so the one `catch`
    // covers both and the listener itself doesn't throw.
    void (async () => finishInterrupted(getManagedProviderPollingContext()))().catch(() => {});
  });
  return tools;
}

/**
 * The getter throws when it has no key to give. The tools then get an empty ID instead of the
 * error.
 */
function signedInUser() {
  try {
    return getManagedProviderCredential('reve').userId;
  } catch {
    return '';
  }
}

function requireModel(model: string, credential: ManagedCredential) {
  // A key's own `models` take precedence, and `managedModels` count only where `models` is
  // undefined. An empty list sets no limit: `[]` lets every model pass, `['a']` only `a`.
  const { managedModels, models = managedModels } = credential;
  if (models.length === 0 || models.includes(model)) return credential;
  throw new Error(`Model ${model} is not available for this account.`);
}
