import type { Handlers } from '../../shared/ipc-contracts.ts';
import type { MediaFolders } from '../services/library/asset-history-store.ts';
import type { ShellServices } from './process-services.ts';

const links = () => import('../services/link-import/index.ts');

/** The handlers for link previews and downloads. */
export const createLinkImportIpcHandlers = (
  folders: MediaFolders,
  { pushToPage }: Pick<ShellServices, 'pushToPage'>,
) =>
  ({
    'link-preview': async ({ url }) => (await links()).fetchPreviewWithPictures(url),
    'link-import': async (order) =>
      (await links()).importLinkMedia({
        ...order,
        ...folders,
        onProgress(payload) {
          pushToPage({ name: 'onLinkImportProgress', payload }).catch(() => {});
        },
      }),
    'cancel-link-import': async ({ nodeId }) => ({
      cancelled: (await links()).cancelLinkImport(nodeId),
    }),
    'cookie-browsers': async () => (await links()).listCookieBrowsers(),
    async 'set-cookie-browser'({ browserId }) {
      const { listCookieBrowsers, setCookieBrowserPreference } = await links();
      setCookieBrowserPreference(browserId);
      return listCookieBrowsers();
    },
  }) satisfies Partial<Handlers>;
