import { decodeHTML } from 'entities';
import { Parser } from 'htmlparser2';
import type { LinkPreview } from '../../../shared/link-preview.ts';
import { getHostnameFaviconUrl, isPrivateOrLocalHostname } from '../../../shared/link-urls.ts';

/** The preview fields that a page or a service provides. */
export type PreviewFields = Omit<LinkPreview, 'support' | 'supportReason'>;

/** The limit for open tags, since a page without end would slow the parser down. */
const MOST_OPEN_TAGS = 1000;

export const clean = (text: unknown) =>
  String(text ?? '')
    .replace(/\s+/g, ' ')
    .trim();

/** The same for texts with HTML entities and tags left in them. */
export const decodeHtml = (text: unknown) => clean(decodeHTML(String(text ?? '')));

/** Reads the preview fields from a page's meta tags. */
export function extractOpenGraphFromHtml(html: string, pageUrl: string): PreviewFields {
  const said = new Map<string, string>();
  const icons = new Map<string, string>();
  let title: string | undefined;
  let isInTitle = false;
  let open = 0;
  const parser = new Parser({
    onopentag(name, { property, name: metaName, content, rel = '', href }) {
      open += 1;
      if (open > MOST_OPEN_TAGS) parser.reset();
      const key = (property ?? metaName)?.toLowerCase();
      if (name === 'meta' && key && content && !said.has(key)) said.set(key, clean(content));
      const kind = /apple-touch-icon|icon/i.exec(rel)?.[0].toLowerCase();
      if (name === 'link' && kind && href && !icons.has(kind)) icons.set(kind, href);
      isInTitle = name === 'title' && title === undefined;
    },
    ontext(text) {
      if (isInTitle) title = (title ?? '') + text;
    },
    onclosetag() {
      open -= 1;
      isInTitle = false;
    },
  });
  parser.end(html);

  const first = (...keys: string[]) => keys.map((key) => said.get(key)).find(Boolean) ?? '';
  const image = first('og:image:secure_url', 'og:image', 'twitter:image', 'twitter:image:src');
  const icon = icons.get('apple-touch-icon') ?? icons.get('icon');
  return {
    url: pageUrl,
    title: first('og:title', 'twitter:title') || clean(title),
    description: first('og:description', 'twitter:description', 'description'),
    siteName: first('og:site_name'),
    imageUrl: resolveWebUrl(image, pageUrl) ?? null,
    faviconUrl: resolveWebUrl(icon, pageUrl) ?? getHostnameFaviconUrl(pageUrl),
  };
}

function resolveWebUrl(address: string | undefined, pageUrl: string) {
  const url = address ? URL.parse(address, pageUrl) : null;
  if (!url || !/^https?:$/.test(url.protocol)) return undefined;
  // A private address is left out, since the page that shows the preview would send a request into
  // the user's own network.
  return isPrivateOrLocalHostname(url.hostname) ? undefined : url.href;
}
