import './shell.ts';
import { toLibraryUrl } from '../../shared/library-url.ts';

const INLINE = /^(?:blob:|data:(?:image|video|audio)\/)/i;

/**
 * The address from which the page can load the media of a node. In the desktop application, the library
 * has its own scheme. Addresses outside the library give an empty text, because a shared project could
 * otherwise find out who opens it.
 */
export function resolveMediaUrl(url: unknown): string {
  if (typeof url !== 'string') return '';
  if (INLINE.test(url)) return url;
  const address = toLibraryUrl(url);
  if (!address.startsWith('/library/')) return '';
  return window.morlavex ? `app:/${address}` : address;
}

/**
 * The address of media that come with the interface, such as "./sounds/Tok.mp3". In the desktop
 * application the shell serves them, because the page can't load files.
 */
export const bundledMediaUrl = (path: string) =>
  location.protocol === 'file:' ? path.replace('./', 'app://page/') : path;

/** Whether a result is a web address, which can be opened but not shown. */
export const isWebAddress = (url: string) => /^https?:\/\//i.test(url);

export function resolveApiPath(pathname: unknown): string {
  if (typeof pathname !== 'string' || !pathname) return '/api';
  return pathname.startsWith('/') ? pathname : `/${pathname}`;
}
