import { randomUUID } from 'node:crypto';
import { rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { Failure, messageOf } from '../../../shared/failure.ts';
import { LARGEST_RESULT_BYTES } from '../../../shared/services/bounded-body.ts';
import { isDiskTrouble } from '../../../shared/services/disk-wait.ts';
import { mayResultComeLater } from '../../../shared/services/follow-task.ts';
import { abortWhenSilent } from '../../utils/abort-when-silent.ts';
import { makeFolder } from '../../utils/files.ts';
import { UNFINISHED } from '../library/library-sidecar.ts';
import type { GeneratedMedia } from './provider-adapter.ts';

const LONGEST_SILENCE_MS = 2 * 60_000;
export const WITHHELD = 'RESULT_WITHHELD';
/** The pauses before a failed download is tried again. */
const PAUSES_MS = [500, 2000];

export type ResultKind = 'image' | 'video';

/** A finished download in the library's folder, which still has a temporary name. */
export interface ResultFile {
  path: string;
  extension: string;
}

/**
 * Downloads one result of a paid task. It is written to the disk while it arrives, since the videos
 * of many recovered tasks would fill the memory.
 */
export async function fetchResult(
  type: ResultKind,
  folder: string,
  media: GeneratedMedia,
  label: string,
): Promise<ResultFile> {
  if ('withheld' in media) throw new Failure(media.withheld, { code: WITHHELD, statusCode: 410 });
  if ('url' in media) return patiently(() => download(type, folder, media, label));
  const path = await writeResult(folder, mediaIn([media.bytes], label));
  return { path, extension: media.extension };
}

async function patiently<Result>(work: () => Promise<Result>) {
  for (const wait of PAUSES_MS) {
    try {
      return await work();
    } catch (error) {
      if (!mayResultComeLater(error) || isOwnTrouble(error)) throw error;
      await pause(wait);
    }
  }
  return work();
}

/**
 * Whether the result could not be written, for example on a full disk. The provider is then not to
 * blame.
 */
export const isOwnTrouble = (error: unknown) => (error as Failure).code === 'NOT_WRITTEN';

type Address = Extract<GeneratedMedia, { url: string }>;

/** The download may take any time, as long as data keep arriving. */
const download = (type: ResultKind, folder: string, address: Address, label: string) =>
  abortWhenSilent(LONGEST_SILENCE_MS, async (signal, onPart) => {
    const response = await open(address, signal);
    const { ok, status: statusCode, body } = response;
    if (!ok) {
      await body?.cancel();
      throw new Failure(`${label} download failed: HTTP ${statusCode}`, { statusCode });
    }
    const path = await writeResult(folder, mediaIn(body ?? [], label, onPart));
    const mimeType = response.headers.get('content-type') ?? '';
    const extension = type === 'image' ? pictureExtension(address.url, mimeType) : 'mp4';
    return { path, extension };
  });

/**
 * Opens the result's address. Headers with a key are sent only to the address's own host, not after
 * a redirect to another one.
 */
async function open({ url, headers, proxy: dispatcher }: Address, signal: AbortSignal) {
  const { fetchWithinHost, fetchPublicly } = await import('../../utils/public-fetch.ts');
  const options = { dispatcher, signal };
  const answer = headers
    ? await fetchWithinHost(url, url, { ...options, headers }, fetchPublicly)
    : url;
  return typeof answer === 'string' ? fetchPublicly(answer, options) : answer;
}

/**
 * Writes a result to a temporary file while it arrives, and answers the path of that. A failure of the disk is
 * told from one of the provider.
 */
export async function writeResult(folder: string, parts: AsyncIterable<Uint8Array>) {
  const path = join(folder, UNFINISHED + randomUUID());
  try {
    makeFolder(folder);
    await writeFile(path, parts, { flush: true });
    return path;
  } catch (cause) {
    await rm(path, { force: true }).catch(() => {});
    throw isDiskTrouble(cause) ? notWritten(cause) : cause;
  }
}

const REASONS: Record<string, string> = {
  ENOSPC: 'There is no space left on the disk.',
  EDQUOT: 'There is no space left on the disk.',
  EACCES: "The library folder can't be written.",
  EPERM: "The library folder can't be written.",
  EROFS: "The library folder can't be written.",
  ENOENT: 'The library folder is no longer there.',
};

export const notWritten = (cause: unknown) =>
  new Failure(REASONS[(cause as NodeJS.ErrnoException).code ?? ''] ?? messageOf(cause), {
    code: 'NOT_WRITTEN',
    statusCode: 500,
    cause,
  });

async function* mediaIn(
  parts: AsyncIterable<Uint8Array> | Iterable<Uint8Array>,
  label: string,
  onPart?: () => void,
): AsyncGenerator<Uint8Array> {
  let size = 0;
  for await (const part of parts) {
    onPart?.();
    // Proxies and busy servers sometimes return a web page with the status 200.
    if (size === 0 && /^\s*(<!doctype html|<html|\{)/i.test(startOf(part))) {
      throw new Failure(`${label} sent a text in place of the result`, { statusCode: 502 });
    }
    size += part.length;
    if (size > LARGEST_RESULT_BYTES) throw new Failure(`${label} download is too large`);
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
