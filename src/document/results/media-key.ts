const ELSEWHERE = 'https://elsewhere.invalid';

/** The same for two addresses of one medium, whenever they were handed out. */
export function mediaUrlKey(address: string) {
  if (address.startsWith('data:')) return address;
  const url = URL.parse(address, ELSEWHERE);
  if (!url) return address.replace(/#.*$/s, '').replace(/\?t=\d+$/, '');
  url.searchParams.delete('t');
  url.hash = '';
  return url.href.startsWith(`${ELSEWHERE}/`) ? url.href.slice(ELSEWHERE.length) : url.href;
}

/** One address for each medium, the first of it. */
export function dedupeMediaUrls(addresses: readonly (string | undefined)[]) {
  const byKey = new Map<string, string>();
  for (const address of addresses) {
    const key = address && mediaUrlKey(address);
    if (key && !byKey.has(key)) byKey.set(key, address);
  }
  return [...byKey.values()];
}

/** An address that no cache has seen: a file may be written again under its name. */
export const freshMediaUrl = (address: string) =>
  /^(?:data|blob):/.test(address)
    ? address
    : `${address}${address.includes('?') ? '&' : '?'}t=${Date.now()}`;
