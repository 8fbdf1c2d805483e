/*
 * Finds the post, video or user name that a link from a known service points to, and describes
 * what a preview of a link holds. The functions hand their input to `readLink`, so the host of the
 * normalized link decides about the service. Input that doesn't fit gives an empty string, except
 * in `canonicalInstagramProfileUrl`, which falls back to the link itself or null.
 */
import { decodeAddress } from './decode-address.ts';
import { isHostOrSubdomain } from './link-services.ts';
import { readLink } from './link-urls.ts';

/** The title, picture and description of a link, read without downloading its media. */
export interface LinkPreview {
  url: string;
  title: string;
  description: string;
  siteName: string;
  imageUrl: string | null;
  faviconUrl: string;
  support?: 'supported' | 'generic';
  supportReason?: string | null;
}

/** Instagram paths that are pages of the service, not user names. */
const INSTAGRAM_RESERVED = [
  'p',
  'reel',
  'reels',
  'tv',
  'stories',
  'accounts',
  'explore',
  'direct',
  'about',
  'legal',
  'developer',
  'privacy',
  'lite',
  'tagged',
  'saved',
  'highlights',
];

export function getXStatusId(value: unknown) {
  const { url, service } = readLink(value) ?? {};
  // Takes 12 from both `/i/web/status/12` and `/ada/status/12`.
  const [, id] = /^\/(?:i\/web|[^/]+)\/status\/(\d+)/.exec(url?.pathname ?? '') ?? [];
  return (service === 'x' && id) || '';
}

export function getYouTubeVideoId(value: unknown) {
  const { url, service } = readLink(value) ?? {};
  // This host isn't in the YouTube family, so `readLink` reports no service for it.
  const isEmbedded = url && isHostOrSubdomain(url.hostname, 'youtube-nocookie.com');
  if (!url || !(service === 'youtube' || isEmbedded)) return '';
  if (isHostOrSubdomain(url.hostname, 'youtu.be')) return url.pathname.split('/')[1] ?? '';
  const [, id] = /\/(?:embed|shorts|live)\/([\w-]{6,})/i.exec(url.pathname) ?? [];
  // A `v` parameter wins over an id in the path, which counts only from six characters on.
  return url.searchParams.get('v') || id || '';
}

export function getInstagramUsername(value: unknown) {
  const name = firstNameOf(value, 'instagram');
  return INSTAGRAM_RESERVED.includes(name.toLowerCase()) ? '' : name;
}

export const getThreadsUsername = (value: unknown) => firstNameOf(value, 'threads');

function firstNameOf(value: unknown, wanted: string) {
  const { url, service } = readLink(value) ?? {};
  if (!url || service !== wanted) return '';
  // Decoding comes before the "@" is removed, so that an encoded "@" can be removed too.
  const name = decodeAddress(url.pathname.split('/')[1] ?? '')?.replace(/^@/, '') ?? '';
  return /^[\w.]+$/.test(name) ? name : '';
}

export const isInstagramProfileUrl = (value: unknown) => getInstagramUsername(value) !== '';

export function canonicalInstagramProfileUrl(value: unknown) {
  const name = getInstagramUsername(value);
  // A link to a post has no user name, so it comes back in its standard spelling, not as a
  // profile.
  return name ? `https://www.instagram.com/${name}/` : (readLink(value)?.link ?? null);
}
