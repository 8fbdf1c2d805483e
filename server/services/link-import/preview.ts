import { Failure, messageOf } from '../../../shared/failure.ts';
import { getInstagramUsername, type LinkPreview } from '../../../shared/link-preview.ts';
import { getHostnameFaviconUrl, getLinkSupport, readLink } from '../../../shared/link-urls.ts';
import { parseJson } from '../../../shared/parse-json.ts';
import {
  CRAWLERS,
  FETCH_TIMEOUT_MS,
  fetchJsonWithTimeout,
  fetchPage,
  readLimitedText,
} from './fetch-page.ts';
import { extractOpenGraphFromHtml, type PreviewFields } from './page-tags.ts';
import { getOEmbedEndpoint, type PreviewEndpoint, previewFromOEmbed } from './preview-sources.ts';

const MAX_HTML_BYTES = 1.5 * 1024 ** 2;
const MAX_OG_HTML_BYTES = 256 * 1024;
const CRAWLER_TIMEOUT_MS = 8000;

/**
 * Fetches the preview of a link. If the site gives none, the preview contains at least the link and
 * the site's icon.
 */
export async function fetchLinkPreview(rawLink: unknown): Promise<LinkPreview> {
  const { url: link, level, reason } = getLinkSupport(rawLink);
  if (!link) {
    throw new Failure(reason ?? '', { code: 'LINK_IMPORT_FAILED', statusCode: 400 });
  }
  const bare: LinkPreview = {
    url: link,
    title: '',
    description: '',
    siteName: '',
    imageUrl: null,
    faviconUrl: getHostnameFaviconUrl(link),
    support: level,
    supportReason: reason,
  };
  try {
    const known = await fetchOEmbedPreview(getOEmbedEndpoint(link), link);
    const said = known?.title || known?.imageUrl ? known : await readPage(link);
    return { ...bare, ...said, faviconUrl: said.faviconUrl || bare.faviconUrl };
  } catch (error) {
    console.warn('[Links] no preview:', messageOf(error));
    return bare;
  }
}

async function readPage(link: string): Promise<Partial<PreviewFields>> {
  const page = await fetchPage(link, FETCH_TIMEOUT_MS);
  const isPage = /html|xml/i.test(page.headers.get('content-type') ?? '');
  if (!page.ok || !isPage) {
    await page.body?.cancel();
    return page.ok ? { url: page.url } : {};
  }
  const html = await readLimitedText(page, MAX_HTML_BYTES);
  const said = extractOpenGraphFromHtml(html, page.url || link);
  return isLoginWall(said, link) ? {} : said;
}

const isLoginTitle = (title: string) => /login • instagram|^(?:instagram|threads)$/i.test(title);

const isLoginWall = ({ title, imageUrl }: PreviewFields, link: string) =>
  ['instagram', 'threads'].includes(readLink(link)?.service ?? '') &&
  isLoginTitle(title) &&
  !imageUrl;

async function fetchOEmbedPreview(endpoint: PreviewEndpoint | undefined, link: string) {
  if (!endpoint) return undefined;
  switch (endpoint.kind) {
    case 'instagram-profile':
      return askAsCrawlers(endpoint.url, CRAWLERS, readProfile).then(
        (profile) => profile ?? describeProfile(endpoint.url),
        () => undefined,
      );
    case 'instagram':
    case 'threads':
      return askAsCrawlers(link, CRAWLERS.slice(0, 2), readPost).catch(() => undefined);
    default:
      return previewFromOEmbed(endpoint.kind, await fetchJsonWithTimeout(endpoint.url), link);
  }
}

type Page = Awaited<ReturnType<typeof fetchPage>>;
interface Reader {
  timeoutMs: number;
  read(page: Page, link: string): Promise<PreviewFields | undefined>;
}

/**
 * Fetches the page with one crawler's user agent after the other, until the site returns a preview.
 */
async function askAsCrawlers(
  link: string,
  crawlers: readonly string[],
  { timeoutMs, read }: Reader,
) {
  for (const crawler of crawlers) {
    const page = await fetchPage(link, timeoutMs, crawler);
    const said = page.ok ? await read(page, link) : await page.body?.cancel();
    if (said) return said;
  }
  return undefined;
}

const readPost: Reader = {
  timeoutMs: CRAWLER_TIMEOUT_MS,
  async read(page, link) {
    const html = await readLimitedText(page, MAX_OG_HTML_BYTES, hasSaidAll);
    const said = extractOpenGraphFromHtml(html, link);
    return !isLoginWall(said, link) && (said.imageUrl || said.title) ? said : undefined;
  },
};

const hasSaidAll = (text: string) =>
  text.length > 24 * 1024 &&
  /property=["']og:title["']/.test(text) &&
  /property=["']og:image["']/.test(text);

const readProfile: Reader = {
  timeoutMs: FETCH_TIMEOUT_MS,
  async read(page, link) {
    const html = await readLimitedText(page, MAX_HTML_BYTES);
    const profile = extractInstagramProfileFromHtml(html, link);
    return profile.imageUrl || profile.description ? profile : undefined;
  },
};

function describeProfile(link: string): PreviewFields {
  const name = getInstagramUsername(link);
  return {
    url: link,
    title: `@${name}`,
    siteName: `@${name}`,
    description: '',
    imageUrl: null,
    faviconUrl: getHostnameFaviconUrl(link),
  };
}

const AROUND = 400;

function dataAround(html: string, sign: string) {
  const found = html.indexOf(sign);
  if (found < 0) return '';
  const end = html.indexOf('}', found);
  return end < 0
    ? html.slice(Math.max(0, found - AROUND), found + AROUND)
    : html.slice(html.lastIndexOf('{', found), end + 1);
}

/** Reads the preview of an Instagram profile. Even a login page may contain the profile's data. */
export function extractInstagramProfileFromHtml(html: string, link: string): PreviewFields {
  const name = getInstagramUsername(link);
  const said = extractOpenGraphFromHtml(html, link);
  const isLogin = isLoginTitle(said.title);
  const scope = name ? dataAround(html, `"username":"${name}"`) : '';
  const stored = (key: string) => {
    const [, text] = new RegExp(`"${key}"\\s*:\\s*("(?:[^"\\\\]|\\\\.)*")`).exec(scope) ?? [];
    return String(parseJson(text) ?? '');
  };
  const title = name ? `@${name}` : 'Instagram';
  const ownPicture = stored('profile_pic_url_hd') || stored('profile_pic_url');
  return {
    url: link,
    title,
    siteName: title,
    faviconUrl: said.faviconUrl,
    description: stored('biography') || (isLogin ? '' : said.description),
    imageUrl: (isLogin ? null : said.imageUrl) || ownPicture || null,
  };
}
