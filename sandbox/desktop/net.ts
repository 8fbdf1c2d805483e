import http from 'node:http';
import https from 'node:https';
import { proxyOfEnvironment } from '../../shared/environment-proxy.ts';
import { failOnUnknownParts } from './strict.ts';

/** Sends requests with Node instead of the browser, so proxies of the system aren't used. */
export const net = failOnUnknownParts('net', {
  request({ session: _, ...options }: https.RequestOptions & { session?: unknown }) {
    return (options.protocol === 'http:' ? http : https).request(options);
  },
});

export const session = failOnUnknownParts('session', {
  fromPartition: () => ({}),
  defaultSession: failOnUnknownParts('session.defaultSession', {
    /** Reads the environment, as a browser does on a Linux system without proxy settings. */
    async resolveProxy(url: string) {
      const proxy = URL.parse(proxyOfEnvironment(url, process.env) ?? '');
      return proxy ? `PROXY ${proxy.host}` : 'DIRECT';
    },
  }),
});
