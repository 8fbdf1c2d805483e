import { asObject, type Fields, fieldsOf, textOf } from '../../../shared/fields.ts';
import {
  canonicalInstagramProfileUrl,
  getXStatusId,
  getYouTubeVideoId,
  isInstagramProfileUrl,
} from '../../../shared/link-preview.ts';
import { getHostnameFaviconUrl, readLink } from '../../../shared/link-urls.ts';
import { decodeHtml, type PreviewFields } from './page-tags.ts';

type JsonKind = 'fxtwitter' | 'oembed' | 'tiktok' | 'reddit';
export interface PreviewEndpoint {
  kind: JsonKind | 'instagram-profile' | 'instagram' | 'threads';
  url: string;
}

/** The address with more details about a link than its own page shows to signed-out visitors. */
export function getOEmbedEndpoint(value: unknown): PreviewEndpoint | undefined {
  const { link, service } = readLink(value) ?? {};
  const query = encodeURIComponent(link ?? '');
  // Also recognises youtube-nocookie.com, which shows the same videos.
  switch (service ?? (getYouTubeVideoId(link) && 'youtube')) {
    case 'x': {
      const id = getXStatusId(link);
      return id ? { kind: 'fxtwitter', url: `https://api.fxtwitter.com/status/${id}` } : undefined;
    }
    case 'youtube':
      return { kind: 'oembed', url: `https://www.youtube.com/oembed?format=json&url=${query}` };
    case 'tiktok':
      return { kind: 'tiktok', url: `https://www.tikwm.com/api/?url=${query}` };
    case 'reddit':
      return { kind: 'reddit', url: `https://www.reddit.com/oembed?url=${query}` };
    case 'vimeo':
      return { kind: 'oembed', url: `https://vimeo.com/api/oembed.json?url=${query}` };
    case 'instagram':
      return isInstagramProfileUrl(link)
        ? { kind: 'instagram-profile', url: canonicalInstagramProfileUrl(link)! }
        : { kind: 'instagram', url: link! };
    case 'threads':
      return { kind: 'threads', url: link! };
    default:
      return undefined;
  }
}

const firstOf = (value: unknown) => fieldsOf(Array.isArray(value) ? value[0] : undefined);

/** Converts a service's answer to preview fields; undefined when it contains nothing useful. */
export function previewFromOEmbed(
  kind: JsonKind,
  answer: unknown,
  url: string,
): PreviewFields | undefined {
  const payload = asObject(answer);
  const fields = payload && readers[kind](payload);
  if (!fields) return undefined;
  const { description = '', imageUrl, ...rest } = fields;
  return {
    url,
    faviconUrl: getHostnameFaviconUrl(url),
    description,
    ...rest,
    imageUrl: textOf(imageUrl) || null,
  };
}

type Said = Pick<PreviewFields, 'title' | 'siteName'> &
  Partial<Pick<PreviewFields, 'url' | 'description'>> & { imageUrl?: unknown };

const readers: Record<JsonKind, (payload: Fields) => Said | undefined> = {
  fxtwitter(payload) {
    const post = asObject(payload.tweet) ?? payload;
    const { photos, videos } = fieldsOf(post.media);
    const imageUrl =
      firstOf(photos).url || firstOf(videos).thumbnail_url || firstOf(post.media_extended).url;
    const { name, screen_name: handle } = fieldsOf(post.author);
    const author = textOf(name || handle);
    const title = textOf(post.text) || (author && `${author} on X`);
    if (!title && !imageUrl) return undefined;
    const own = textOf(post.url);
    return { title, siteName: author ? `${author} on X` : 'X', imageUrl, ...(own && { url: own }) };
  },

  tiktok(payload) {
    const data = asObject(payload.data) ?? payload;
    const { nickname, unique_id: handle } = fieldsOf(data.author);
    const author = decodeHtml(nickname || handle || data.author_name || payload.author_name);
    const title = decodeHtml(data.title || payload.title);
    const imageUrl =
      data.cover || data.origin_cover || data.ai_dynamic_cover || payload.thumbnail_url;
    if (!title && !imageUrl) return undefined;
    return {
      title: title || (author ? `Video by ${author}` : 'TikTok'),
      description: decodeHtml(data.content_desc),
      siteName: author ? `${author} on TikTok` : 'TikTok',
      imageUrl,
    };
  },

  reddit({ title: given, author_name: author, html, thumbnail_url: imageUrl }) {
    const text = textOf(html);
    const subreddit = decodeHtml(/\/r\/([^/"'<\s]+)/.exec(text)?.[1]);
    const [, body] = /<p>(.*?)<\/p>/is.exec(text) ?? [];
    const title = decodeHtml(given);
    const writer = decodeHtml(author);
    const places = [writer && `u/${writer}`, subreddit && `r/${subreddit}`];
    const description = decodeHtml(body) || places.filter(Boolean).join(' in ');
    if (!title && !description) return undefined;
    const siteName = subreddit ? `r/${subreddit}` : 'Reddit';
    return { title: title || 'Reddit', description, siteName, imageUrl };
  },

  oembed({ title: given, author_name: author, provider_name: provider, thumbnail_url: imageUrl }) {
    const title = decodeHtml(given || author);
    if (!title && !imageUrl) return undefined;
    return {
      title,
      imageUrl,
      description: decodeHtml(author),
      siteName: decodeHtml(provider || author),
    };
  },
};
