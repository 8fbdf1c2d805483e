import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { Failure, messageOf } from '../../../shared/failure.ts';
import type { LibrarySidecar } from '../../../shared/library-documents.ts';
import { withFolderLock } from '../../utils/files.ts';
import { saveBufferToFile } from '../library-paths.ts';
import { readIfSound, writeSidecar } from '../library-sidecar.ts';
import type { GeneratedMedia } from '../providers/provider.ts';

/** After a provider's longest wait of 15 minutes, a request still ends within its 25. */
const DOWNLOAD_TIMEOUT_MS = 8 * 60_000;
const LARGEST_DOWNLOAD = 2 * 1024 ** 3 - 1;

/** The bytes behind an address that a provider gave for its own result. No credentials go with it. */
export async function downloadRemoteMediaBuffer(url: string, label: string) {
  const response = await fetch(url, { signal: AbortSignal.timeout(DOWNLOAD_TIMEOUT_MS) });
  if (!response.ok) {
    await response.body?.cancel();
    const { status: statusCode } = response;
    throw new Failure(`${label} download failed: HTTP ${statusCode}`, { statusCode });
  }
  const parts: Uint8Array[] = [];
  let size = 0;
  for await (const part of response.body ?? []) {
    size += part.length;
    if (size > LARGEST_DOWNLOAD) throw new Failure(`${label} download is too large`);
    parts.push(part);
  }
  const bytes = Buffer.concat(parts);
  requireMedia(bytes, label);
  return { bytes, type: response.headers.get('content-type') ?? '' };
}

/** Proxies and busy hosts answer a page of their own, with the status of a success. */
function requireMedia(bytes: Buffer, label: string) {
  const start = bytes.toString('latin1', 0, 100);
  if (!/^\s*(<!doctype html|<html|\{)/i.test(start)) return;
  throw new Failure(`${label} sent a text in place of the result`, { statusCode: 502 });
}

type MediaFile = { bytes: Buffer; extension: string };
type MediaKind = 'image' | 'video';

/** All results of one task, fetched before the first of them is written. */
export async function fetchResults(
  type: MediaKind,
  media: readonly GeneratedMedia[],
  label: string,
  describeFailure?: (position: number) => string,
) {
  const files: MediaFile[] = [];
  for (const [index, one] of media.entries()) {
    if (!('url' in one)) {
      requireMedia(one.bytes, label);
      files.push(one);
      continue;
    }
    const { bytes, type: mimeType } = await downloadRemoteMediaBuffer(one.url, label).catch(
      (cause) => {
        // The cause tells whether the file's host was only out of order.
        throw describeFailure ? new Failure(describeFailure(index + 1), { cause }) : cause;
      },
    );
    files.push({
      bytes,
      extension: type === 'video' ? 'mp4' : pictureExtension(one.url, mimeType),
    });
  }
  return files;
}

export function pictureExtension(url = '', mimeType = '') {
  const endsIn = (extension: string) => new RegExp(`\\.${extension}(?:$|[?#])`, 'i').test(url);
  if (/jpe?g/i.test(mimeType) || endsIn('jpe?g')) return 'jpg';
  return /webp/i.test(mimeType) || endsIn('webp') ? 'webp' : 'png';
}

interface ResultNames {
  nodeId?: string;
  jobId?: string;
}

const VARIATION = /:variation:(\d+)$/;

/** The number of a job among the parallel requests of one run, from 1; nothing for any other job. */
export const variationNumber = (jobId?: string) => {
  const [, number] = VARIATION.exec(jobId ?? '') ?? [];
  return number === undefined ? undefined : Number(number);
};

/** A node id comes from outside: only one that is a plain name on every system may name a file. */
export function sidecarNodeId(nodeId: string | undefined) {
  const isPlain =
    // biome-ignore lint/suspicious/noControlCharactersInRegex: no file system should see them
    /^[^.\\/:*?"<>|\u0000-\u001f][^\\/:*?"<>|\u0000-\u001f]{0,150}$/.test(nodeId ?? '') &&
    !/^(con|prn|aux|nul|com\d|lpt\d)(\.|$)/i.test(nodeId!) &&
    !/[. ]$/.test(nodeId!);
  return isPlain ? nodeId : undefined;
}

/**
 * The newest single result of a node stands under the node's own id, those of a list under the id
 * and their position. Parallel requests of one node each use names of their own.
 */
function sidecarName({ nodeId, jobId }: ResultNames, fileId: string, index?: number) {
  const node = sidecarNodeId(nodeId);
  const variation = variationNumber(jobId);
  if (node && variation !== undefined) return `${node}_${variation}_${fileId}`;
  const name = node ?? fileId;
  return index === undefined ? name : `${name}_${index}`;
}

/** What the sidecar keeps of the request and of the provider's task. */
export interface ResultDescription {
  prompt: string;
  model: string;
  [detail: string]: unknown;
}

/**
 * Writes the results of one task into a folder of the library, each with its description, and tells
 * their addresses. Either all of them stay or none does.
 */
export function saveResults(
  type: MediaKind,
  folder: string,
  files: MediaFile[],
  { asList, ...names }: ResultNames & { asList: boolean },
  { prompt, model, ...details }: ResultDescription,
) {
  const createdAt = new Date().toISOString();
  const written: string[] = [];
  try {
    return files.map(({ bytes, extension }, index) => {
      const prefix = type === 'image' ? 'img' : 'vid';
      const file = saveBufferToFile(bytes, folder, prefix, extension);
      written.push(file.path);
      const id = sidecarName(names, file.id, asList ? index : undefined);
      written.push(join(folder, `${id}.json`));
      replaceSidecar(folder, {
        ...{ id, filename: file.filename, prompt, model, createdAt, type: `${type}s` },
        ...(asList && { index }),
        ...details,
      });
      return file.url;
    });
  } catch (cause) {
    for (const path of written) rmSync(path, { force: true });
    // As a failure of this server it leaves the paid result to recovery, which tries again.
    throw new Failure(messageOf(cause), { statusCode: 500, cause });
  }
}

/** An earlier result under the same name stays in the media history, under the name of its own file. */
function replaceSidecar(folder: string, sidecar: LibrarySidecar) {
  withFolderLock(folder, () => {
    const earlier = readIfSound(folder, sidecar.id);
    const earlierId = earlier?.filename?.replace(/\.[^.]*$/, '');
    if (earlier && earlierId && earlierId !== sidecar.id) {
      writeSidecar(folder, { ...earlier, id: earlierId });
    }
    writeSidecar(folder, sidecar);
  });
}
