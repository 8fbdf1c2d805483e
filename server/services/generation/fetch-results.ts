import { randomUUID } from 'node:crypto';
import { rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Failure, messageOf } from '../../../shared/failure.ts';
import { UNFINISHED } from '../library-sidecar.ts';
import type { GeneratedMedia } from '../providers/provider.ts';

/** After a provider's longest wait of 15 minutes, a request still ends within its 25. */
const DOWNLOAD_TIMEOUT_MS = 8 * 60_000;
const LARGEST_DOWNLOAD = 4 * 1024 ** 3;

export type MediaKind = 'image' | 'video';

/** A whole result, in the library's folder but not yet under a name of its own. */
export interface ResultFile {
  path: string;
  extension: string;
}

/**
 * All results of one task, fetched before the first of them joins the library. They go straight to
 * the disk: the films of a hundred recovered tasks would fill the memory, and keep everybody waiting.
 */
export async function fetchResults(
  type: MediaKind,
  folder: string,
  media: readonly GeneratedMedia[],
  label: string,
  describeFailure?: (position: number) => string,
) {
  const files: ResultFile[] = [];
  try {
    for (const [index, one] of media.entries()) {
      const file = { path: join(folder, UNFINISHED + randomUUID()), extension: 'mp4' };
      files.push(file);
      if ('url' in one) {
        const mimeType = await download(one.url, label, file.path).catch((cause) => {
          // The cause tells whether the file's host was only out of order.
          throw describeFailure ? new Failure(describeFailure(index + 1), { cause }) : cause;
        });
        if (type === 'image') file.extension = pictureExtension(one.url, mimeType);
      } else {
        await write(file.path, mediaIn([one.bytes], label));
        file.extension = one.extension;
      }
    }
    return files;
  } catch (error) {
    await Promise.all(files.map(({ path }) => rm(path, { force: true })));
    throw error;
  }
}

async function download(url: string, label: string, path: string) {
  const { body, headers } = await open(url, label);
  await write(path, mediaIn(body ?? [], label));
  return headers.get('content-type') ?? '';
}

async function write(path: string, parts: AsyncIterable<Uint8Array>) {
  try {
    await writeFile(path, parts, { flush: true });
  } catch (cause) {
    if (!(cause as NodeJS.ErrnoException).syscall) throw cause;
    // As a failure of this server it leaves the paid result to recovery, which tries again.
    throw new Failure(messageOf(cause), { statusCode: 500, cause });
  }
}

/** The bytes behind an address that a provider gave for its own result. */
export async function downloadRemoteMediaBuffer(url: string, label: string) {
  const { body } = await open(url, label);
  const parts: Uint8Array[] = [];
  for await (const part of mediaIn(body ?? [], label)) parts.push(part);
  return Buffer.concat(parts);
}

/** No credentials go with the request. */
async function open(url: string, label: string) {
  const response = await fetch(url, { signal: AbortSignal.timeout(DOWNLOAD_TIMEOUT_MS) });
  if (response.ok) return response;
  await response.body?.cancel();
  const { status: statusCode } = response;
  throw new Failure(`${label} download failed: HTTP ${statusCode}`, { statusCode });
}

async function* mediaIn(
  parts: AsyncIterable<Uint8Array> | Iterable<Uint8Array>,
  label: string,
): AsyncGenerator<Uint8Array> {
  let size = 0;
  for await (const part of parts) {
    // Proxies and busy hosts answer a page of their own, with the status of a success.
    if (size === 0 && /^\s*(<!doctype html|<html|\{)/i.test(startOf(part))) {
      throw new Failure(`${label} sent a text in place of the result`, { statusCode: 502 });
    }
    size += part.length;
    if (size > LARGEST_DOWNLOAD) throw new Failure(`${label} download is too large`);
    yield part;
  }
  if (size === 0) throw new Failure(`${label} sent an empty result`, { statusCode: 502 });
}

const startOf = (part: Uint8Array) => Buffer.from(part.subarray(0, 100)).toString('latin1');

export function pictureExtension(url = '', mimeType = '') {
  const endsIn = (extension: string) => new RegExp(`\\.${extension}(?:$|[?#])`, 'i').test(url);
  if (/jpe?g/i.test(mimeType) || endsIn('jpe?g')) return 'jpg';
  return /webp/i.test(mimeType) || endsIn('webp') ? 'webp' : 'png';
}
