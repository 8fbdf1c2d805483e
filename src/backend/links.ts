import { Failure } from '../../shared/failure.ts';
import type { Payload } from '../../shared/ipc-contracts.ts';
import { limitConcurrency } from '../../shared/limit-concurrency.ts';
import type { LinkImportProgress, LinkImportResult } from '../../shared/link-downloads.ts';
import type { LinkPreview } from '../../shared/link-preview.ts';
import { fetchLocalBackend } from './local-backend.ts';
import { callShell } from './shell.ts';

/** The preview of a link, including its pictures, because the window loads none from the web. */
export const fetchLinkPreview = (url: string): Promise<LinkPreview> =>
  window.morlavex
    ? callShell('link-preview', { url })
    : askBackend('preview', { url }, 'Failed to fetch link preview');

/**
 * A download is answered when it has ended, perhaps after minutes. A browser keeps only six requests open to one
 * server, so a few downloads at once leave room for saving.
 */
const inSlot = limitConcurrency(2);

/** Downloads the media behind a link into the library, unless it was cancelled while it waited. */
export const importLinkMedia = (
  order: Payload<'link-import'>,
  isWanted = () => true,
): Promise<LinkImportResult> =>
  window.morlavex
    ? callShell('link-import', order)
    : inSlot(async () => {
        if (!isWanted()) throw new Failure('Download cancelled.', { code: 'LINK_CANCELLED' });
        return askBackend('import', order, 'Failed to download link');
      });

export const cancelLinkImport = (nodeId: string): Promise<{ cancelled: boolean }> =>
  window.morlavex
    ? callShell('cancel-link-import', { nodeId })
    : askBackend('cancel', { nodeId }, 'Failed to cancel link download');

/** Reports the progress of downloads. In a browser, there are no reports. */
export const onLinkImportProgress = (listener: (progress: LinkImportProgress) => void) =>
  window.morlavex?.onLinkImportProgress(listener) ?? (() => {});

const OUTDATED = 'Link download is unavailable because the local backend needs a restart.';

async function askBackend(path: string, order: object, trouble: string) {
  const answer = await fetchLocalBackend(`/api/links/${path}`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(order),
  });
  const said = await answer.json().catch(() => undefined);
  if (answer.ok && said) return said;
  const isOutdated = path === 'import' && answer.status === 404 && !said;
  throw new Failure(said?.error || (isOutdated ? OUTDATED : trouble), {
    statusCode: answer.status,
  });
}
