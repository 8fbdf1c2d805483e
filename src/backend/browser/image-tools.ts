/*
 * Connects the shared image tools to a page in a browser: keys come from the managed session, the
 * user from the signed-in account, and finished pictures are saved through the backend.
 */
import { createImageTools } from '../../../shared/managed-media/image-tools/index.ts';
import { createReveSourceError, REVE_ERROR_CODES } from '../../../shared/reve-errors.ts';
import { pageSettings } from '../page-settings.ts';
import { timeZone } from '../time-zone.ts';
import { browserAccount } from './account.ts';
import { askBackend } from './ask-backend.ts';
import type { BrowserHandlers } from './browser-handlers.ts';
import { managedSession, onManagedSession } from './managed-session.ts';
import { openEdits } from './open-edits.ts';

function readyCredential(model: string) {
  const { baseUrl, userId, providerSessions } = managedSession() ?? {};
  const { apiKey, models = [] } = providerSessions?.reve ?? {};
  // An empty list of models puts no limit on the key, so it counts as ready for any model.
  const isReady = baseUrl && apiKey && (models.length === 0 || models.includes(model));
  return isReady ? { baseUrl, apiKey, userId } : undefined;
}

function credentialFor(model: string) {
  const credential = readyCredential(model);
  if (credential) return credential;
  throw createReveSourceError(
    REVE_ERROR_CODES.TEMPORARILY_UNAVAILABLE,
    'Managed image credentials are temporarily unavailable.',
  );
}

const { handlers, finishInterrupted } = createImageTools({
  isConnected: () => true,
  cloudBaseUrl: () => pageSettings.cloudBaseUrl,
  userId: () => browserAccount().current()?.id ?? '',
  // Fetches keys only if none fits the model, then checks again, so an order without a usable key
  // throws here.
  async prepare({ model }, { idToken }) {
    if (!readyCredential(model)) await browserAccount().ensureManagedProvider(idToken);
    credentialFor(model);
  },
  credentialFor,
  // Unlike prepare, this asks for new keys even if one seems ready, and only for 'reve'.
  async repairCredential(model, { idToken }) {
    await browserAccount().ensureManagedProvider(idToken, 'reve');
    return credentialFor(model);
  },
  edits: openEdits,
  save: ({ data, prompt }) =>
    askBackend('/api/assets/images', {
      body: { data, prompt },
      fallback: 'Failed to save asset history item',
    }),
});

// Finishing interrupted work needs an ID token, so without one nothing happens.
onManagedSession(async () => {
  const idToken = await browserAccount().idToken();
  if (idToken) await finishInterrupted({ idToken, ...timeZone() });
});

/** The handlers for the paid tools of the image editor. */
export const imageToolHandlers = handlers satisfies BrowserHandlers;
