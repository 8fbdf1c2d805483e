import { countWithNoun } from '../../../shared/count.ts';
import { callShell } from '../../backend/shell.ts';
import type { DownloadItem } from './download-items.ts';

const askedOfShell = ({ url, filename }: DownloadItem) => ({
  sourceUrl: url,
  defaultFilename: filename,
});

/** The most files that the shell saves in one call. */
const MOST_FILES = 100;

/**
 * Asks where to save the files. Answers with a text that says what was saved, or undefined when the
 * person has cancelled.
 */
export async function saveMediaToDevice(
  items: readonly DownloadItem[],
): Promise<string | undefined> {
  const [item] = items;
  if (!item) return undefined;
  if (!window.morlavex) {
    const { saveInBrowser } = await import('./save-in-browser.ts');
    // Browsers show their downloads themselves.
    await saveInBrowser(items);
    return undefined;
  }
  if (items.length > MOST_FILES) {
    throw new Error(`Up to ${MOST_FILES} files can be saved at once. Select fewer nodes.`);
  }
  if (items.length === 1) {
    const saved = await callShell('save-media-to-device', askedOfShell(item));
    return saved.success ? `Saved as ${saved.filePath}` : undefined;
  }
  const saved = await callShell('save-all-media-to-device', { items: items.map(askedOfShell) });
  return saved.success
    ? `${countWithNoun(saved.savedFiles.length, 'file')} saved in ${saved.directory}`
    : undefined;
}
