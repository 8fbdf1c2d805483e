import { request as askPlainly, type ClientRequest, type RequestOptions } from 'node:http';
import { request as askSecurely } from 'node:https';
import type { Duplex } from 'node:stream';
import { SocksClient } from 'socks';
import { isPrivateOrLocalHostname } from '../../shared/link-urls.ts';
import { publicLookup, refusal } from './public-address.ts';

const LOOKUP_PATIENCE_MS = 1000;

/** The user's own proxy for links, which may be their only way to the web. */
export function userProxy({ env } = process) {
  const address = (env.YTDLP_PROXY || env.HTTPS_PROXY || env.https_proxy)?.trim();
  return address && !address.includes('://') ? `http://${address}` : address || undefined;
}

/**
 * Refuses a host that web pages must not reach through the proxy, which often runs on the user's own
 * computer or in their network. A name that can't be resolved here is left to the proxy: it may be
 * the only one that knows the names of the web.
 */
export async function refuseBehindProxy(hostname: string) {
  const isName = !/[.:]/.test(hostname);
  if (isName || isPrivateOrLocalHostname(hostname)) return refusal(hostname);
  return new Promise<Error | undefined>((answer) => {
    setTimeout(answer, LOOKUP_PATIENCE_MS, undefined).unref();
    publicLookup(hostname, { all: true }, (error) =>
      answer(error?.code === 'ADDRESS_NOT_PUBLIC' ? error : undefined),
    );
  });
}

const isSocks = ({ protocol }: URL) => protocol.startsWith('socks');

/** Sends a request through the proxy. `url` has to be an `http` address. */
export async function requestThrough(proxy: URL, url: URL, options: RequestOptions) {
  if (isSocks(proxy)) {
    const socket = await connectThrough(proxy, url.hostname, Number(url.port || 80));
    return askPlainly(url, { ...options, agent: undefined, createConnection: () => socket });
  }
  return askProxy(proxy, { ...options, path: url.href });
}

/** Opens a connection to a host through the proxy. */
export async function connectThrough(proxy: URL, host: string, port: number): Promise<Duplex> {
  if (isSocks(proxy)) {
    const { socket } = await SocksClient.createConnection({
      command: 'connect',
      destination: { host, port },
      proxy: {
        host: bareHost(proxy),
        port: Number(proxy.port || 1080),
        type: proxy.protocol.startsWith('socks4') ? 4 : 5,
        userId: decodeURIComponent(proxy.username) || undefined,
        password: decodeURIComponent(proxy.password) || undefined,
      },
    });
    return socket;
  }
  const path = `${host.includes(':') ? `[${host}]` : host}:${port}`;
  return new Promise((connected, fail) => {
    askProxy(proxy, { method: 'CONNECT', path, headers: { host: path } })
      .once('connect', ({ statusCode }, socket) => {
        if (statusCode === 200) return connected(socket);
        socket.destroy();
        fail(new Error(`The proxy refused the connection (${statusCode}).`));
      })
      .once('response', ({ statusCode }) =>
        fail(new Error(`The proxy refused the connection (${statusCode}).`)),
      )
      .once('error', fail)
      .end();
  });
}

function askProxy(proxy: URL, { headers, ...options }: RequestOptions): ClientRequest {
  const { protocol, port, username, password } = proxy;
  const login = `${decodeURIComponent(username)}:${decodeURIComponent(password)}`;
  const ask = protocol === 'https:' ? askSecurely : askPlainly;
  return ask({
    ...options,
    host: bareHost(proxy),
    port: port || (protocol === 'https:' ? 443 : 80),
    agent: false,
    headers: {
      ...(headers as Record<string, string>),
      ...(username && { 'proxy-authorization': `Basic ${Buffer.from(login).toString('base64')}` }),
    },
  });
}

const bareHost = ({ hostname }: URL) => hostname.replace(/^\[|\]$/g, '');
