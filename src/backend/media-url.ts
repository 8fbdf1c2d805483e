import './shell.ts';
import { toLibraryUrl } from '../../shared/library-url.ts';

const INLINE = /^(?:blob:|data:(?:image|video|audio)\/)/i;

/**
 * The address to load for what a node keeps; the shell serves the library under a scheme of its own.
 * Nothing for any other address: a document may come from anybody, and asking for a file or a page on
 * its word would tell them who looked at it.
 */
export function resolveMediaUrl(url: unknown): string {
  if (typeof url !== 'string') return '';
  if (INLINE.test(url)) return url;
  const address = toLibraryUrl(url);
  if (!address.startsWith('/library/')) return '';
  return window.morlavex ? `app:/${address}` : address;
}

/**
 * The address of a sample or a sound that the interface brings along, such as "./sounds/Tok.mp3". From
 * the built page's own folder it could only be loaded by a page that may load every file.
 */
export const ownMediaUrl = (path: string) =>
  location.protocol === 'file:' ? path.replace('./', 'app://page/') : path;

/** A result that is still only a link: it can be told and opened, not shown. */
export const isWebAddress = (url: string) => /^https?:\/\//i.test(url);

export function resolveApiPath(pathname: unknown): string {
  if (typeof pathname !== 'string' || !pathname) return '/api';
  return pathname.startsWith('/') ? pathname : `/${pathname}`;
}
