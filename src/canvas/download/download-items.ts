import { getUploadedAssetDisplayName } from '../../../shared/uploaded-asset-name.ts';
import {
  isAudioNodeType,
  isUploadedMediaNode,
  isVideoNode,
  type WorkflowNode,
} from '../../../shared/workflow-node.ts';
import { getNodeOutputs } from '../model/node-media.ts';

export interface DownloadItem {
  url: string;
  filename: string;
  mimeType: string;
  /** The first one is the usual one. */
  extensions: readonly string[];
}

type MediaKind = 'image' | 'video' | 'audio';

const TYPES: Record<string, readonly [mimeType: string, ...extensions: string[]]> = {
  png: ['image/png', '.png'],
  jpeg: ['image/jpeg', '.jpg', '.jpeg'],
  webp: ['image/webp', '.webp'],
  gif: ['image/gif', '.gif'],
  webm: ['video/webm', '.webm'],
  quicktime: ['video/quicktime', '.mov'],
  m4v: ['video/x-m4v', '.m4v'],
  mp4: ['video/mp4', '.mp4'],
  mpeg: ['audio/mpeg', '.mp3'],
  wav: ['audio/wav', '.wav'],
  ogg: ['audio/ogg', '.ogg'],
  flac: ['audio/flac', '.flac'],
  m4a: ['audio/mp4', '.m4a'],
  aac: ['audio/aac', '.aac'],
  opus: ['audio/opus', '.opus'],
};

/** Where the name of a type isn't the ending of its files. */
const ENDINGS: Record<string, string> = { jpg: 'jpeg', mov: 'quicktime', mp3: 'mpeg' };
const AUDIO_ENDINGS = ['mpeg', 'wav', 'ogg', 'flac', 'm4a', 'aac', 'opus'];
const USUAL: Record<MediaKind, string> = { image: 'png', video: 'mp4', audio: 'mpeg' };

const typeNamed = (name: string) => {
  const [mimeType, ...extensions] = TYPES[name] as readonly [string, ...string[]];
  return { mimeType, extensions };
};

export function guessMediaFileType(url: string, kind: MediaKind) {
  if (url.startsWith('data:')) {
    const mimeType = /^data:([^;,]+)/.exec(url)?.[1] ?? typeNamed(USUAL[kind]).mimeType;
    const name = Object.keys(TYPES).find((type) => mimeType.includes(type)) ?? USUAL[kind];
    return { mimeType, extensions: typeNamed(name).extensions };
  }
  const [path = ''] = url.split(/[?#]/, 1);
  const ending = /\.([a-z\d]{2,5})$/i.exec(path)?.[1]?.toLowerCase() ?? '';
  const name = ENDINGS[ending] ?? ending;
  const isKnown = Object.hasOwn(TYPES, name) && (kind === 'audio' || !AUDIO_ENDINGS.includes(name));
  return typeNamed(isKnown ? name : USUAL[kind]);
}

const kindOf = (node: WorkflowNode): MediaKind =>
  isVideoNode(node) ? 'video' : isAudioNodeType(node.type) ? 'audio' : 'image';

/** What the node shows as files to save; with `all`, every one of its pictures. */
export function getNodeDownloadItems(node: WorkflowNode, all: boolean): DownloadItem[] {
  const kind = kindOf(node);
  const name = node.title || node.prompt || node.type.toLowerCase();
  const base = cleanName(
    isUploadedMediaNode(node) ? getUploadedAssetDisplayName(name) : name,
    kind,
  );
  return getNodeOutputs(node, { all }).map((url, i, { length }) => {
    const type = guessMediaFileType(url, kind);
    const number = length > 1 ? `_${i + 1}` : '';
    return { url, filename: `${base}_${node.id}${number}${type.extensions[0]}`, ...type };
  });
}

const LONGEST_NAME = 80;

const cleanName = (name: string, fallback: string) =>
  [...name.trim()]
    // biome-ignore lint/suspicious/noControlCharactersInRegex: no file system takes them.
    .map((sign) => (/[<>:"/\\|?*\u0000-\u001f]/.test(sign) ? '_' : sign))
    .slice(0, LONGEST_NAME)
    .join('') || fallback;
