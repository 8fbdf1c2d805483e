import { callShell } from '../../backend/shell.ts';
import type { DownloadItem } from './download-items.ts';

const askedOfShell = ({ url, filename }: DownloadItem) => ({
  sourceUrl: url,
  defaultFilename: filename,
});

/** As many as the shell writes in one go. */
const MOST_FILES = 100;

/** Lets the person choose where the files go. */
export async function saveMediaToDevice(items: readonly DownloadItem[]) {
  const [item] = items;
  if (!item) return;
  if (!window.morlavex) {
    const { saveInBrowser } = await import('./save-in-browser.ts');
    await saveInBrowser(items);
  } else if (items.length > MOST_FILES) {
    throw new Error(`Up to ${MOST_FILES} files can be saved at once. Select fewer nodes.`);
  } else if (items.length === 1) await callShell('save-media-to-device', askedOfShell(item));
  else await callShell('save-all-media-to-device', { items: items.map(askedOfShell) });
}
