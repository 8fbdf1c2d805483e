import { cutToBytes } from '../../../shared/cut-text.ts';
import {
  formatOfExtension,
  formatOfMimeType,
  type MediaKind,
} from '../../../shared/media-types.ts';
import { ownTitleOf } from '../../../shared/node-title.ts';
import { getUploadedAssetDisplayName } from '../../../shared/uploaded-asset-name.ts';
import {
  isAudioNodeType,
  isUploadedMediaNode,
  isVideoNode,
  type WorkflowNode,
} from '../../../shared/workflow-node.ts';
import { inReadingOrder } from '../../document/places/reading-order.ts';
import { getNodeOutputs } from '../../document/results/node-media.ts';

export interface DownloadItem {
  url: string;
  filename: string;
  mimeType: string;
  /** All extensions of the file type, the preferred one first. */
  extensions: readonly string[];
}

const USUAL: Record<MediaKind, string> = { image: 'png', video: 'mp4', audio: 'mp3' };

export function guessMediaFileType(url: string, kind: MediaKind) {
  const [, ownType] = /^data:([^;,]+)/.exec(url) ?? [];
  const [path = ''] = url.split(/[?#]/, 1);
  const [, ending = ''] = /\.([a-z\d]{2,5})$/i.exec(path) ?? [];
  const named = ownType ? formatOfMimeType(ownType) : formatOfExtension(ending);
  const isFitting = named && (kind === 'audio' || named.kind !== 'audio');
  const { mimeTypes, extensions } = isFitting ? named : formatOfExtension(USUAL[kind])!;
  return {
    mimeType: ownType ?? mimeTypes[0]!,
    extensions: extensions.map((extension) => `.${extension}`),
  };
}

const kindOf = (node: WorkflowNode): MediaKind =>
  isVideoNode(node) ? 'video' : isAudioNodeType(node.type) ? 'audio' : 'image';

/** The files to save for a node: the result that it shows or, with `all`, every one of its pictures. */
export function getNodeDownloadItems(node: WorkflowNode, all: boolean): DownloadItem[] {
  const kind = kindOf(node);
  const name = ownTitleOf(node) || node.prompt || node.type.toLowerCase();
  const base = cleanName(
    isUploadedMediaNode(node) ? getUploadedAssetDisplayName(name) : name,
    kind,
  );
  // A project from elsewhere may hold a path as an id, and some unzip programs would follow it.
  const id = cutToBytes(cleanName(node.id, kind), LONGEST_ID_BYTES);
  return getNodeOutputs(node, { all }).map((url, i, { length }) => {
    const type = guessMediaFileType(url, kind);
    const number = length > 1 ? `_${i + 1}` : '';
    return { url, filename: `${base}_${id}${number}${type.extensions[0]}`, ...type };
  });
}

/**
 * The files of several nodes. Their names begin with a number, so that a folder lists them in reading
 * order.
 */
export function getDownloadItems(nodes: readonly WorkflowNode[], all: boolean): DownloadItem[] {
  const full = nodes.filter((node) => getNodeOutputs(node).length > 0);
  if (full.length < 2) return full.flatMap((node) => getNodeDownloadItems(node, all));
  const place = new Map(inReadingOrder(full).map((node, index) => [node, index + 1]));
  const digits = Math.max(2, `${full.length}`.length);
  return full.flatMap((node) => {
    const number = `${place.get(node)}`.padStart(digits, '0');
    return getNodeDownloadItems(node, all).map((item) => ({
      ...item,
      filename: `${number} ${item.filename}`,
    }));
  });
}

const LONGEST_NAME = 80;
/** File systems allow 255 bytes for a whole name. A Japanese letter takes three. */
const LONGEST_NAME_BYTES = 150;
const LONGEST_ID_BYTES = 76;

function cleanName(name: string, fallback: string) {
  const letters = [...name.trim()]
    // biome-ignore lint/suspicious/noControlCharactersInRegex: no file system takes them.
    .map((sign) => (/[<>:"/\\|?*\u0000-\u001f]/.test(sign) ? '_' : sign))
    .slice(0, LONGEST_NAME);
  return cutToBytes(letters.join(''), LONGEST_NAME_BYTES) || fallback;
}
