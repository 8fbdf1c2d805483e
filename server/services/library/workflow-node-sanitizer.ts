/*
 * Turns the nodes of a project into a form fit for storage. The factory fixes the folders and a
 * memory of saved files, and the function it returns walks the nodes: it copies each one, replaces
 * inline media in four known fields by file URLs, then settles the status if the node was still
 * waiting, running or failed. A media value that can't be saved stays inline, so a failed write
 * doesn't stop the save.
 */
import { hash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { messageOf } from '../../../shared/failure.ts';
import type { StoredDocument } from '../../../shared/library-documents.ts';
import { extensionForMediaType } from '../../../shared/media-types.ts';
import { splitDataUrl } from '../../utils/data-url.ts';
import { randomToken, saveBufferToFile } from './library-paths.ts';

type Node = StoredDocument;

interface Folders {
  imagesDir: string;
  videosDir: string;
  logger?: Pick<Console, 'log' | 'error'>;
}

const MEDIA_FIELDS = ['resultUrl', 'firstFrame', 'lastFrame', 'selectedVideoFrameUrl'];
const UNSETTLED = ['queued', 'loading', 'error'];

/**
 * Prepares nodes for saving: inline media are moved into files, and unfinished generations get a
 * final status. The canvas keeps its inline data and sends it again with each save, so data that
 * was already saved reuses its file.
 */
export function createWorkflowNodeSanitizer({ imagesDir, videosDir, logger = console }: Folders) {
  const audiosDir = join(dirname(imagesDir), 'audios');
  // Lives as long as the sanitizer, so it spans many saves. It holds a path and URL for each
  // content, not the bytes.
  const savedFiles = new Map<string, { path: string; url: string }>();

  function placeFor(type: string) {
    if (type.startsWith('video/')) return { folder: videosDir, extension: 'mp4' };
    if (type.startsWith('audio/')) {
      return { folder: audiosDir, extension: extensionForMediaType(type) ?? 'mp3' };
    }
    return { folder: imagesDir, extension: type === 'image/jpeg' ? 'jpg' : 'png' };
  }

  function moveToFile(value: unknown) {
    const media = typeof value === 'string' ? splitDataUrl(value) : undefined;
    // SVG pictures stay inline, since they are shown only with the right file extension.
    if (!media || media.type.startsWith('image/svg')) return undefined;
    const { folder, extension } = placeFor(media.type);
    const bytes = Buffer.from(media.payload, 'base64');
    // The key is made of content and extension: the same bytes sent as PNG and as WebP share one
    // png file, but sent as JPEG they get a second one.
    const content = `${hash('sha256', bytes)}.${extension}`;
    const known = savedFiles.get(content);
    // The file may have been deleted since; without this check a node would point to nothing.
    if (known && existsSync(known.path)) return known.url;
    try {
      const id = `wf_${Date.now()}_${randomToken(6)}`;
      const file = saveBufferToFile(bytes, folder, 'wf', extension, id);
      savedFiles.set(content, file);
      logger.log(`  [Workflow Sanitize] Saved base64 -> ${file.url}`);
      return file.url;
    } catch (error) {
      logger.error('  [Workflow Sanitize] Failed to save base64:', messageOf(error));
      // As with values that aren't inline media, undefined tells the caller to leave the field
      // alone.
      return undefined;
    }
  }

  return function sanitizeWorkflowNodes(nodes: unknown): unknown {
    if (!Array.isArray(nodes)) return nodes;
    let converted = 0;
    const sanitized = nodes.map((node: Node | null) => {
      if (!node || typeof node !== 'object') return node;
      // A shallow copy is enough, because only top-level fields are assigned.
      const copy = { ...node };
      for (const field of MEDIA_FIELDS) {
        const url = moveToFile(copy[field]);
        if (!url) continue;
        copy[field] = url;
        converted += 1;
      }
      return UNSETTLED.includes(copy.status as string) ? settle(copy) : copy;
    });
    if (converted > 0) {
      logger.log(`[Workflow Sanitize] Converted ${converted} base64 field(s) to file URLs`);
    }
    return sanitized;
  };
}

/**
 * Taking these two fields out of the rest drops them from the stored node.
 */
function settle({ errorMessage, generationStartTime, ...node }: Node) {
  const hasResult =
    Boolean(node.resultUrl) || (Array.isArray(node.resultUrls) && node.resultUrls.length > 0);
  // A node that failed on a second try but still has its earlier result becomes 'success'; an
  // empty `resultUrl` and an empty list count as no result, giving 'idle'.
  const settled: Node = { ...node, status: hasResult ? 'success' : 'idle' };
  if (Array.isArray(node.imageVariations)) {
    settled.imageVariations = node.imageVariations.map((variation) =>
      variation?.status === 'generating' ? { ...variation, status: 'failed' } : variation,
    );
  }
  return settled;
}
