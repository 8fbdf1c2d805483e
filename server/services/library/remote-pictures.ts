import type { Response } from 'undici';
import { Failure, messageOf } from '../../../shared/failure.ts';
import { recogniseMedia } from '../../../shared/media-types.ts';
import { saveAssetBuffer } from './asset-history-store.ts';

const MAX_REMOTE_IMAGE_BYTES = 70 * 1024 * 1024;
const MAX_REMOTE_HTML_BYTES = 5 * 1024 * 1024;
const REMOTE_IMAGE_TIMEOUT_MS = 15_000;
/** The time limit for all candidates of a page together. */
const LONGEST_SEARCH_MS = 60_000;
const MAX_REMOTE_REDIRECTS = 5;
const MAX_REMOTE_RESOLUTION_DEPTH = 3;
const MAX_REMOTE_CANDIDATES = 50;

/** Headers of an ordinary browser, since many sites refuse other clients. */
const HEADERS = {
  Accept: 'image/avif,image/webp,image/apng,image/svg+xml,image/*,*/*;q=0.8',
  'User-Agent':
    'Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/537.36 Chrome/126 Safari/537.36',
};

interface RemoteImage {
  imagesDir: string;
  url: string;
  prompt?: string;
}

/**
 * Imports a picture from the web. The address may be that of the picture or of a page that shows
 * it. Only public addresses are allowed.
 */
export async function importRemoteImageAsset({ imagesDir, url, prompt = '' }: RemoteImage) {
  const search = { visited: new Set<string>(), end: AbortSignal.timeout(LONGEST_SEARCH_MS) };
  const { buffer, mimeType } = await fetchRemoteImage(url, search);
  return saveAssetBuffer({ targetDir: imagesDir, type: 'images', mimeType, buffer, prompt });
}

interface Search {
  /** The addresses that were already tried, since pages may link to each other in circles. */
  visited: Set<string>;
  end: AbortSignal;
}

interface FoundImage {
  buffer: Buffer;
  mimeType: string;
}

/** `find` looks for the picture in a page that the address leads to. */
async function fetchRemoteImage(
  url: string,
  search: Search,
  depth = 0,
  find = searchPage,
): Promise<FoundImage> {
  if (depth > MAX_REMOTE_RESOLUTION_DEPTH) {
    throw new Failure('The dropped page did not resolve to an image.');
  }
  const { response, address } = await followRedirects(url, search);
  if (!response.ok) {
    await response.body?.cancel();
    throw new Failure(`Could not download the dropped image (HTTP ${response.status}).`);
  }
  const [type = ''] = (response.headers.get('content-type') ?? '').split(';', 1);
  const mimeType = type.trim().toLowerCase();
  if (mimeType === 'text/html' || mimeType === 'application/xhtml+xml') {
    return find(response, address, search, depth);
  }
  const buffer = await readResponseWithLimit(response, MAX_REMOTE_IMAGE_BYTES, address);
  if (recogniseMedia(buffer)?.kind === 'image') return { buffer, mimeType };
  throw new Failure('The dropped URL did not contain a valid image.');
}

async function searchPage(
  response: Response,
  address: string,
  search: Search,
  depth: number,
): Promise<FoundImage> {
  const page = await readResponseWithLimit(response, MAX_REMOTE_HTML_BYTES, address);
  const { extractEmbeddedUrlCandidates, extractHtmlImageCandidates } = await import(
    './page-pictures.ts'
  );
  const named = new Set(extractEmbeddedUrlCandidates(address));
  const candidates = new Set([...named, ...extractHtmlImageCandidates(page.toString(), address)]);
  let reason: unknown = new Failure('The dropped page did not contain a usable image.');
  for (const candidate of [...candidates].slice(0, MAX_REMOTE_CANDIDATES)) {
    if (search.end.aborted) break;
    try {
      const find = named.has(candidate) ? refusePage : searchPage;
      return await fetchRemoteImage(candidate, search, depth + 1, find);
    } catch (error) {
      reason = error;
    }
  }
  throw reason;
}

/** A page whose address is in another page's address shows other pictures, such as that of its site. */
async function refusePage({ body }: Response): Promise<never> {
  await body?.cancel();
  throw new Failure('The dropped page did not contain a usable image.');
}

async function followRedirects(url: string, { visited, end }: Search) {
  const { fetchPublicly } = await import('../../utils/public-fetch.ts');
  let address = assertPublicRemoteUrl(url);
  for (let redirects = 0; ; redirects += 1) {
    if (visited.has(address)) {
      throw new Failure('The dropped page did not resolve to a new image URL.');
    }
    visited.add(address);
    const signal = AbortSignal.any([end, AbortSignal.timeout(REMOTE_IMAGE_TIMEOUT_MS)]);
    const request = { headers: HEADERS, redirect: 'manual', signal } as const;
    const response = await fetchPublicly(address, request).catch((error) => {
      throw explain(error, address);
    });
    if (response.status < 300 || response.status > 399) return { response, address };
    await response.body?.cancel();
    const location = response.headers.get('location');
    if (!location || redirects === MAX_REMOTE_REDIRECTS) {
      throw new Failure('The dropped image redirected too many times.');
    }
    address = assertPublicRemoteUrl(location, address);
  }
}

async function readResponseWithLimit(
  { headers, body }: Response,
  largest: number,
  address: string,
) {
  const tooLarge = () => new Failure('The dropped image is too large.');
  if (!body) throw new Failure('The dropped image returned no data.');
  if (Number(headers.get('content-length')) > largest) {
    await body.cancel();
    throw tooLarge();
  }
  const parts: Uint8Array[] = [];
  let size = 0;
  try {
    for await (const part of body) {
      size += part.length;
      if (size > largest) throw tooLarge();
      parts.push(part);
    }
  } catch (error) {
    throw explain(error, address);
  }
  return Buffer.concat(parts);
}

/**
 * Checks the address itself. The IP address that its name resolves to is checked when connecting.
 */
function assertPublicRemoteUrl(text: string, base?: string) {
  const url = URL.parse(text, base);
  if (!url) throw new Failure('This is not a web address.');
  if (!/^https?:$/.test(url.protocol)) {
    throw new Failure('Only HTTP and HTTPS image URLs can be imported.');
  }
  if (url.username || url.password) {
    throw new Failure('Image URLs with embedded credentials are not allowed.');
  }
  if (/(^|\.)localhost\.?$/.test(url.hostname)) {
    throw new Failure('Local image URLs cannot be imported.');
  }
  return url.href;
}

/**
 * An error message for people. The real reason of a failed connection is only in the error's
 * `cause`.
 */
function explain(error: unknown, address: string) {
  if (error instanceof Failure) return error;
  const { name, cause } = error as Error;
  if ((cause as Failure | undefined)?.code === 'ADDRESS_NOT_PUBLIC') {
    return new Failure('Private network image URLs cannot be imported.', { cause });
  }
  const { host } = new URL(address);
  if (name === 'TimeoutError') return new Failure(`${host} took too long to answer.`, { cause });
  console.warn(`[Remote image] ${host}:`, messageOf(cause ?? error));
  return new Failure(`${host} could not be reached.`, { cause: error });
}
