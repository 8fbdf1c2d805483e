import { Parser } from 'htmlparser2';
import { decodeAddress } from '../../../shared/decode-address.ts';

/**
 * The limit for open tags. Broken or hostile pages open tags without end, and the parser gets
 * slower with each.
 */
const MOST_OPEN_TAGS = 1000;

/** The names of meta tags that contain the page's preview picture. */
const PICTURE_NAMES = [
  'og:image',
  'og:image:url',
  'og:image:secure_url',
  'twitter:image',
  'twitter:image:src',
  'image',
];
/**
 * The attributes with a picture's address. Pages that load pictures late use the ones after `src`.
 */
const SOURCES = ['src', 'data-src', 'data-original', 'data-lazy-src', 'data-iurl'];

type Attributes = Record<string, string | undefined>;

/**
 * The addresses of a page's pictures: first its preview pictures, then those it shows, in their
 * order.
 */
export function extractHtmlImageCandidates(page: string, address: string): string[] {
  const named: unknown[] = [];
  const shown: unknown[] = [];
  let base = address;
  let openTags = 0;
  const parser = new Parser({
    onopentag(name, attributes: Attributes) {
      openTags += 1;
      if (openTags > MOST_OPEN_TAGS) parser.pause();
      if (name === 'base') base = normalizeHttpCandidate(attributes.href, address) ?? base;
      if (name === 'meta' && namesPicture(attributes)) named.push(attributes.content);
      if (name === 'link' && isPictureLink(attributes)) named.push(attributes.href);
      if (name === 'img') shown.push(...sourcesOf(attributes));
    },
    onclosetag: () => {
      openTags -= 1;
    },
  });
  parser.end(page);
  return [...named, ...shown].flatMap((value) => normalizeHttpCandidate(value, base) ?? []);
}

function namesPicture({ property, name, itemprop }: Attributes) {
  const key = property || name || itemprop || '';
  return PICTURE_NAMES.includes(key.toLowerCase());
}

const isPictureLink = ({ rel = '' }: Attributes) =>
  rel.toLowerCase().split(/\s+/).includes('image_src');

const sourcesOf = ({ srcset = '', ...attributes }: Attributes) => [
  ...SOURCES.map((name) => attributes[name]),
  ...srcset.split(',').map((entry) => entry.trim().split(/\s/, 1)[0]),
];

/**
 * Addresses in the query of a page's own address. Search pages put the picture's address there,
 * sometimes encoded twice.
 */
export function extractEmbeddedUrlCandidates(address: string): string[] {
  return [...new URL(address).searchParams.values()].flatMap((value) => {
    const candidates = [value, decodeAddress(value)]
      // Other words, such as a page's number, are no addresses.
      .filter((text) => text && /^(https?:\/)?\//i.test(text.trim()))
      .flatMap((text) => normalizeHttpCandidate(text, address) ?? []);
    return candidates.filter((candidate) => candidate !== address);
  });
}

function normalizeHttpCandidate(value: unknown, base: string) {
  if (typeof value !== 'string' || !value.trim()) return undefined;
  const url = URL.parse(value.trim().replaceAll('&amp;', '&'), base);
  return url && /^https?:$/.test(url.protocol) ? url.href : undefined;
}
