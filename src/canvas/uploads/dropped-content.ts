import { extractPastedLinkUrl } from '../../../shared/link-urls.ts';
import { formatOfExtension } from '../../../shared/media-types.ts';
import { getUploadedAssetDisplayName } from '../../../shared/uploaded-asset-name.ts';

const ADDRESS_TYPES = ['text/uri-list', 'url', 'text/x-moz-url-data', 'text/x-moz-url'];

interface DroppedContent {
  files: readonly File[];
  folders: readonly FileSystemDirectoryEntry[];
  /** The addresses of a dragged picture, the best one first. */
  addresses: readonly string[];
  /** The dragged text or link. */
  text: string;
}

/** Reads the data of a drop. The browser allows this only during the event. */
export function readDropped(data: DataTransfer): DroppedContent {
  const entries = [...data.items]
    .filter(({ kind }) => kind === 'file')
    .map((item) => item.webkitGetAsEntry());
  const folders = entries.filter((entry) => entry?.isDirectory) as FileSystemDirectoryEntry[];
  // The browser lists a folder among the files too, but as a file it can't be read.
  const files = [...data.files].filter((_, index) => !entries[index]?.isDirectory);
  const listed = ADDRESS_TYPES.flatMap((type) => data.getData(type).split('\n'))
    .map((line) => line.trim())
    .filter((line) => !line.startsWith('#'));
  const pictures = extractHtmlImageUrls(data.getData('text/html'));
  const text = data.getData('text/plain').trim();
  const [address = text] = listed;
  // A link from a page or from the browser's address bar.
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

/** The addresses of the images in a piece of HTML: for each image the main one, then its other sizes. */
export function extractHtmlImageUrls(html: string): string[] {
  if (!html) return [];
  // A document from `DOMParser` loads no images and runs no scripts.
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
