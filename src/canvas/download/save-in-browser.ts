/*
 * Saves media from within a browser page, a single item as its own file and several as one ZIP
 * archive. Both ways ask for a place through the file dialog where the browser has one, and pass a
 * Blob to `write`, which fills the chosen file or else clicks a download link. A cancelled dialog
 * ends the save quietly. After another failure, a single item is opened as a link, while an
 * archive passes the error on to the caller.
 */
import { Failure } from '../../../shared/failure.ts';
import { resolveMediaUrl } from '../../backend/media-url.ts';
import type { DownloadItem } from './download-items.ts';
import { MediaZipWriter } from './media-zip-writer.ts';

interface FileType {
  description: string;
  accept: Record<string, readonly string[]>;
}

interface FileHandle {
  createWritable(): Promise<{ write(data: Blob): Promise<void>; close(): Promise<void> }>;
}

declare global {
  interface Window {
    /** Missing in some browsers, which then save to the download folder. */
    showSaveFilePicker?(options: {
      suggestedName: string;
      types: readonly FileType[];
    }): Promise<FileHandle>;
  }
}

/**
 * A count and not a flag: when two saves overlap, the first to end must not switch off the
 * question for the other.
 */
let running = 0;
// The browser asks before the page is left, since nothing would be saved then.
window.addEventListener('beforeunload', (event) => {
  if (running > 0) event.preventDefault();
});

export async function saveInBrowser(items: readonly DownloadItem[]) {
  const [item, ...others] = items;
  running += 1;
  try {
    await (item && others.length === 0 ? saveOne(item) : saveArchive(items));
  } finally {
    running -= 1;
  }
}

const isCancelled = (error: unknown) =>
  error instanceof DOMException && error.name === 'AbortError';

async function saveOne(item: DownloadItem) {
  const { filename, mimeType, extensions } = item;
  try {
    const content = await fetchMedia(item, (status) => `HTTP ${status}`);
    const description = mimeType.startsWith('video/') ? 'Video' : 'Image';
    const type = { description, accept: { [mimeType]: extensions } };
    const file = await window.showSaveFilePicker?.({ suggestedName: filename, types: [type] });
    await write(content, filename, file);
  } catch (error) {
    // This has to come before the fallback, or a cancelled dialog would still open the link.
    if (isCancelled(error)) return;
    // Browsers ignore `download` for an address of another origin and open it instead. The new tab
    // keeps the canvas from being replaced.
    followLink(resolveMediaUrl(item.url) || item.url, filename, '_blank');
  }
}

async function saveArchive(items: readonly DownloadItem[]) {
  const name = `morlavex-media-${Date.now()}.zip`;
  try {
    // The browser allows this dialog only right after the click, so it comes before the downloads.
    const file = await window.showSaveFilePicker?.({
      suggestedName: name,
      types: [{ description: 'ZIP archive', accept: { 'application/zip': ['.zip'] } }],
    });
    // The contents are held in memory until the last one has arrived. One failed download ends the
    // whole archive before anything is written.
    const entries = [];
    for (const item of items) {
      const { filename } = item;
      const content = await fetchMedia(
        item,
        (status) => `Failed to download ${filename}: HTTP ${status}`,
      );
      entries.push({ name: filename, data: new Uint8Array(await content.arrayBuffer()) });
    }
    await write(MediaZipWriter(entries), name, file);
  } catch (error) {
    if (isCancelled(error)) return;
    console.error('Failed to prepare media archive:', error);
    throw error;
  }
}

async function fetchMedia({ url }: DownloadItem, describe: (status: number) => string) {
  const address = resolveMediaUrl(url);
  if (!address) throw new Failure(`This is only a link: ${url}`);
  const response = await fetch(address, { cache: 'no-store' });
  // `fetch` rejects when the network fails, but not for a status such as 404.
  if (!response.ok) throw new Error(describe(response.status));
  return response.blob();
}

async function write(content: Blob, filename: string, file: FileHandle | undefined) {
  if (file) {
    const writable = await file.createWritable();
    await writable.write(content);
    // The browser puts the written data into the chosen file only on closing.
    await writable.close();
    return;
  }
  const url = URL.createObjectURL(content);
  followLink(url, filename);
  // The address is released in a later task, so that the click can start the download first.
  setTimeout(() => URL.revokeObjectURL(url), 0);
}

function followLink(href: string, download: string, target = '') {
  Object.assign(document.createElement('a'), { href, download, target, rel: 'noopener' }).click();
}
