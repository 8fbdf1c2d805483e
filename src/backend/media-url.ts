import './shell.ts';

const COMPLETE = /^(?:app|file|https?):\/\/|^(?:data|blob):/;
const LIBRARY = /^\/?library\//;

/** The address to load for what a node keeps; the shell serves the library under a scheme of its own. */
export function resolveMediaUrl(url: unknown): string {
  if (typeof url !== 'string' || !url) return '';
  if (COMPLETE.test(url)) return url;
  if (window.morlavex && LIBRARY.test(url)) return url.replace(LIBRARY, 'app://library/');
  return url.startsWith('/') ? url : `/${url}`;
}

export function resolveApiPath(pathname: unknown): string {
  if (typeof pathname !== 'string' || !pathname) return '/api';
  return pathname.startsWith('/') ? pathname : `/${pathname}`;
}
