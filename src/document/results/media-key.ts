const ELSEWHERE = 'https://elsewhere.invalid';

/** A key that is the same for all addresses of one file, which may differ in their time stamp. */
export function mediaUrlKey(address: string) {
  if (address.startsWith('data:')) return address;
  const url = URL.parse(address, ELSEWHERE);
  if (!url) return address.replace(/#.*$/s, '').replace(/\?t=\d+$/, '');
  url.searchParams.delete('t');
  url.hash = '';
  return url.href.startsWith(`${ELSEWHERE}/`) ? url.href.slice(ELSEWHERE.length) : url.href;
}

/** The addresses without further ones of the same file. */
export function dedupeMediaUrls(addresses: readonly (string | undefined)[]) {
  const byKey = new Map<string, string>();
  for (const address of addresses) {
    const key = address && mediaUrlKey(address);
    if (key && !byKey.has(key)) byKey.set(key, address);
  }
  return [...byKey.values()];
}

/** An address that bypasses the cache, since a file may be replaced under the same name. */
export const freshMediaUrl = (address: string) =>
  /^(?:data|blob):/.test(address)
    ? address
    : `${address}${address.includes('?') ? '&' : '?'}t=${Date.now()}`;
