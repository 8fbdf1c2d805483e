/**
 * The proxy that the environment names for an address, as `http://host:port`. `NO_PROXY` lists hosts, with
 * those below them, that are reached without it.
 */
export function proxyOfEnvironment(address: string, env: Record<string, string | undefined>) {
  const { protocol, hostname } = new URL(address);
  const read = (name: string) => (env[name] || env[name.toUpperCase()])?.trim();
  const proxy = read(protocol === 'https:' ? 'https_proxy' : 'http_proxy');
  const exceptions = (read('no_proxy') ?? '').split(/[\s,]+/).filter(Boolean);
  const isException = exceptions.some((exception) => {
    const host = exception.replace(/^\*?\.?/, '').replace(/:\d+$/, '');
    return exception === '*' || hostname === host || hostname.endsWith(`.${host}`);
  });
  if (!proxy || isException) return undefined;
  return proxy.includes('://') ? proxy : `http://${proxy}`;
}
