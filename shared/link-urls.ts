import { lookUp } from './fields.ts';
import {
  isHostOrSubdomain,
  type LinkService,
  SITE_LOGO_ALIASES,
  SITE_LOGOS,
  serviceOfHost,
  YTDLP_SOCIAL_HOSTS,
} from './link-services.ts';

export type LinkSupport =
  | { url: null; level: 'invalid'; reason: string }
  | { url: string; level: 'supported' | 'generic'; reason: string | null };

const BARE_HOST = /^(?:www\.)?(?:[a-z\d-]+\.)+[a-z]{2,}(?:$|[/:?#])/i;

/**
 * A web link in one standard spelling, however it was copied. Null for anything but a public web
 * address.
 */
export function normalizeHttpUrl(value: unknown): string | null {
  const url = parseLink(value);
  if (!url) return null;
  const service = serviceOf(url);
  if (service === 'x') {
    url.pathname = url.pathname.replace(/(\/status\/\d+)\/video\/\d+\/?$/, '$1');
  }
  if (service === 'instagram') {
    url.pathname = url.pathname.replace(/^\/reels(\/[\w-]+\/?)$/, '/reel$1');
  }
  if (service === 'youtube' && (url.searchParams.get('v') || hostOf(url) === 'youtu.be')) {
    for (const name of ['list', 'start_radio', 'index']) url.searchParams.delete(name);
  }
  return serializeHttpUrl(stripTrackingParams(url));
}

function parseLink(value: unknown) {
  const text = unwrap(String(value ?? '').trim());
  const hasScheme = /^https?:\/\//i.test(text);
  if (!hasScheme && !BARE_HOST.test(text) && !/^www\./i.test(text)) return undefined;
  const url = URL.parse(hasScheme ? text : `https://${text}`);
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password) return undefined;
  return isPrivateOrLocalHostname(url.hostname) ? undefined : url;
}

/** Removes quotation marks and brackets that were copied along with a link. */
function unwrap(text: string) {
  const link = text.replace(/^[<"'`[(]+/, '').trim();
  // A closing bracket belongs to the link if the link also contains the opening one.
  const surplus = (open: string, close: string) =>
    link.split(close).length - link.split(open).length;
  const strays = new Map([
    [')', surplus('(', ')')],
    [']', surplus('[', ']')],
  ]);
  let end = link.length;
  for (; end > 0; end -= 1) {
    const mark = link[end - 1]!;
    const left = strays.get(mark);
    if (left === undefined ? !/[>"'`\s]/.test(mark) : left <= 0) break;
    if (left !== undefined) strays.set(mark, left - 1);
  }
  return link.slice(0, end);
}

/**
 * Whether the host is this computer or in a private network. It looks only at the text: the code
 * that connects must check the resolved address too.
 */
export function isPrivateOrLocalHostname(hostname: string) {
  const host = hostname.toLowerCase().replace(/\.$/, '');
  if (!host || host === 'localhost' || /\.(?:localhost|local)$/.test(host)) return true;
  const [, ipv6] = /^\[?([\da-f:.]*:[\da-f:.]*)\]?$/.exec(host) ?? [];
  // Public IPv6 addresses all begin with 2 or 3.
  if (ipv6 !== undefined) return !/^[23][\da-f]{3}:/.test(ipv6);
  const [, a, b] = /^(\d{1,3})\.(\d{1,3})\.\d{1,3}\.\d{1,3}$/.exec(host)?.map(Number) ?? [];
  if (a === undefined || b === undefined) return false;
  return (
    [0, 10, 127].includes(a) ||
    a >= 224 ||
    (a === 100 && b >= 64 && b < 128) ||
    (a === 169 && b === 254) ||
    (a === 172 && b >= 16 && b < 32) ||
    (a === 192 && b === 168)
  );
}

const TRACKING_QUERY_EXACT = new Set([
  'si',
  'feature',
  'fbclid',
  'gclid',
  'gbraid',
  'wbraid',
  'dclid',
  'msclkid',
  'mc_cid',
  'mc_eid',
  'igsh',
  'igshid',
  'ig_rid',
  'ref_src',
  'ref_url',
  'mibextid',
  'share_id',
  'share_url',
  'hl',
]);
const TRACKING_QUERY_PREFIXES = [
  'utm_',
  'mc_',
  'ga_',
  'pk_',
  'piwik_',
  'mtm_',
  'oly_',
  'vero_',
  'spm',
  'icid',
  'ncid',
  'nr_email_referer',
  'ref_',
];
const EXTRA_KEYS: Partial<Record<LinkService, readonly string[]>> = {
  x: ['s', 't', 'ref_src', 'ref_url'],
  youtube: ['si', 'feature', 'pp', 'ab_channel'],
  instagram: ['igsh', 'igshid', 'ig_rid', 'img_index'],
};

export const extraTrackingKeysForHost = (host: string) =>
  EXTRA_KEYS[serviceOfHost(plainHost(host)) ?? 'vimeo'] ?? [];

const plainKey = (key: string) => key.trim().toLowerCase();

export const isTrackingQueryKey = (key: string) =>
  TRACKING_QUERY_EXACT.has(plainKey(key)) ||
  TRACKING_QUERY_PREFIXES.some((prefix) => plainKey(key).startsWith(prefix));

export function stripTrackingParams(url: URL) {
  const extra = extraTrackingKeysForHost(url.hostname);
  const kept = [...url.searchParams].filter(
    ([key]) => !isTrackingQueryKey(key) && !extra.includes(plainKey(key)),
  );
  url.search = new URLSearchParams(kept).toString();
  if (/^#:~:text=/i.test(url.hash)) url.hash = '';
  return url;
}

export const serializeHttpUrl = (url: URL) =>
  url.pathname === '/' && !url.search && !url.hash ? url.href.replace(/\/$/, '') : url.href;

/** The link if the pasted text is a single link; null for a text that only mentions one. */
export function extractPastedLinkUrl(pasted: unknown) {
  const lines = String(pasted ?? '')
    .split(/\r?\n/)
    .map((line) => line.trim())
    .filter(Boolean);
  const [line = ''] = lines;
  return lines.length === 1 && !/\s/.test(line) ? normalizeHttpUrl(line) : null;
}

const plainHost = (host: string) => host.toLowerCase().replace(/^www\./, '');
const hostOf = (url: URL) => plainHost(url.hostname);
const serviceOf = (url: URL) => serviceOfHost(hostOf(url));

/** The host without "www.", for comparing links. Empty when the text is no address. */
export function getUrlHostname(text: string) {
  const url = URL.parse(text);
  return url ? hostOf(url) : '';
}

export const isSupportedYtdlpHost = (text: string) => {
  const host = getUrlHostname(text);
  return YTDLP_SOCIAL_HOSTS.some((name) => isHostOrSubdomain(host, name));
};

export function getLinkSupport(value: unknown): LinkSupport {
  const url = normalizeHttpUrl(value);
  if (!url) return { url: null, level: 'invalid', reason: 'Paste a public http(s) link.' };
  if (isSupportedYtdlpHost(url)) return { url, level: 'supported', reason: null };
  const reason =
    'This site may still download through yt-dlp if it exposes a public video or image.';
  return { url, level: 'generic', reason };
}

/** A link in its standard spelling, with its parsed address and the service it belongs to. */
export function readLink(value: unknown) {
  const link = normalizeHttpUrl(value);
  const url = link && URL.parse(link);
  return url ? { link, url, service: serviceOf(url) } : undefined;
}

const GALLERY_PATHS: Partial<Record<LinkService, RegExp>> = {
  pinterest: /^/,
  tiktok: /^/,
  instagram: /\/(?:p|reels?)\//i,
  x: /\/status\/\d/,
  threads: /\/@[^/]+\/post\/[\w-]+/,
};

/** Whether the link is a post that may hold several pictures or clips. */
export function isSocialGalleryUrl(value: unknown) {
  const { url, service } = readLink(value) ?? {};
  return Boolean(url && service && GALLERY_PATHS[service]?.test(url.pathname));
}

/** The Instagram address of a Threads post. Both services give a post the same id. */
export function threadsToInstagramUrl(value: unknown) {
  const { url, service } = readLink(value) ?? {};
  const [, id] = /^\/@[^/]+\/post\/([\w-]+)/.exec(url?.pathname ?? '') ?? [];
  return service === 'threads' && id ? `https://www.instagram.com/p/${id}/` : null;
}

const faviconUrl = (host: string, size: number) =>
  host ? `https://www.google.com/s2/favicons?domain=${encodeURIComponent(host)}&sz=${size}` : '';

export const getHostnameFaviconUrl = (text: string) => faviconUrl(getUrlHostname(text), 64);

export function officialLogosForHostname(hostname: string) {
  const host = hostname.toLowerCase();
  const main = lookUp(SITE_LOGO_ALIASES, host) ?? host;
  const [, logos] =
    Object.entries(SITE_LOGOS).find(([name]) => isHostOrSubdomain(main, name)) ?? [];
  return logos ?? [];
}

/** Addresses of logos for a link's site, the best one first. */
export function getHostnameLogoCandidates(text: string, previewFaviconUrl = '') {
  const host = getUrlHostname(text);
  const all = [...officialLogosForHostname(host), previewFaviconUrl, faviconUrl(host, 256)];
  return [...new Set(all.map((address) => address.trim()).filter(Boolean))];
}

interface TitledLink {
  preview?: { title?: string; siteName?: string; url?: string };
  url?: string;
  fallback?: string;
}

export const getLinkDisplayTitle = ({ preview, url, fallback }: TitledLink) =>
  preview?.title?.trim() ||
  preview?.siteName?.trim() ||
  getUrlHostname(url || preview?.url || '') ||
  fallback ||
  'Link';
