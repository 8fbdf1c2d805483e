import { extractPastedLinkUrl } from '../../../shared/link-urls.ts';
import { formatOfExtension } from '../../../shared/media-types.ts';
import { getUploadedAssetDisplayName } from '../../../shared/uploaded-asset-name.ts';

const ADDRESS_TYPES = ['text/uri-list', 'url', 'text/x-moz-url-data', 'text/x-moz-url'];

export interface DroppedContent {
  files: readonly File[];
  folders: readonly FileSystemDirectoryEntry[];
  /** Where the picture that was dragged may be had, the best first. */
  addresses: readonly string[];
  /** Words, or the link alone that was dragged. */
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
  const text = data.getData('text/plain').trim();
  const [address = text] = listed;
  // A link out of a page, or out of the browser's own address field.
  if (pictures.length === 0 && extractPastedLinkUrl(address) && !isPictureFile(address)) {
    return { files, folders, addresses: [], text: address };
  }
  const addresses = [...pictures, ...listed].filter(isPictureAddress);
  return { files, folders, addresses: [...new Set(addresses)], text };
}

const isPictureFile = (address: string) =>
  formatOfExtension(URL.parse(address)?.pathname.split('.').at(-1) ?? '')?.kind === 'image';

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
