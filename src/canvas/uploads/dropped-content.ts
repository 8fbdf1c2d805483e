import { getUploadedAssetDisplayName } from '../../../shared/uploaded-asset-name.ts';

const ADDRESS_TYPES = ['text/uri-list', 'url', 'text/x-moz-url-data', 'text/x-moz-url'];

export interface DroppedContent {
  files: readonly File[];
  folders: readonly FileSystemDirectoryEntry[];
  /** Where the picture that was dragged may be had, the best first. */
  addresses: readonly string[];
  text: string;
}

/** What a drag brings. It can only be read while the drop is being told. */
export function readDropped(data: DataTransfer): DroppedContent {
  const entries = [...data.items]
    .filter(({ kind }) => kind === 'file')
    .map((item) => item.webkitGetAsEntry());
  const folders = entries.filter((entry) => entry?.isDirectory) as FileSystemDirectoryEntry[];
  // A folder stands among the files too, as one that can't be read.
  const files = [...data.files].filter((_, index) => !entries[index]?.isDirectory);
  const listed = ADDRESS_TYPES.flatMap((type) => data.getData(type).split('\n'))
    .map((line) => line.trim())
    .filter((line) => !line.startsWith('#'));
  const pictures = extractHtmlImageUrls(data.getData('text/html'));
  const addresses = [...pictures, ...listed].filter(isPictureAddress);
  const text = data.getData('text/plain').trim();
  return { files, folders, addresses: [...new Set(addresses)], text };
}

const isPictureAddress = (address: string) =>
  /^data:image\//i.test(address) || /^https?:$/.test(URL.parse(address)?.protocol ?? '');

/** Each picture of a piece of a page, then its other sizes. */
export function extractHtmlImageUrls(html: string): string[] {
  if (!html) return [];
  // Loads nothing and runs nothing, unlike a piece of this page.
  const page = new DOMParser().parseFromString(html, 'text/html');
  return [...page.querySelectorAll('img')].flatMap((image) => [
    image.getAttribute('src') ?? '',
    ...(image.getAttribute('srcset') ?? '')
      .split(',')
      .map((size) => size.trim().split(/\s/, 1)[0]!),
  ]);
}

export function nameOfAddress(address: string) {
  const fallback = 'Dropped Image';
  const [name] = (URL.parse(address)?.pathname ?? '').split('/').filter(Boolean).slice(-1);
  if (!name || address.startsWith('data:')) return fallback;
  try {
    return getUploadedAssetDisplayName(decodeURIComponent(name), fallback);
  } catch {
    return fallback;
  }
}
