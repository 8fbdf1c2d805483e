import { proxyOfEnvironment } from '../../shared/environment-proxy.ts';
import { fieldsOf } from '../../shared/fields.ts';
import { pause } from '../../shared/pause.ts';

/** How long a request waits for the shell before it goes out without a proxy. */
const PATIENCE_MS = 2000;

let ask = async (address: string) => proxyOfEnvironment(address, process.env);

/** The proxy through which an address is reached, or nothing when it is reached directly. */
export const findProxy = (address: string) => ask(address);

/**
 * From now on the shell is asked, which knows the proxy of the window: it may come from the system's settings
 * or from a script of the network, and be another one for each address.
 */
export function followProxiesOfWindow() {
  if (!process.send) return;
  const waiting = new Map<string, PromiseWithResolvers<string | undefined>>();
  process.on('message', (message) => {
    const { proxyFor, found } = fieldsOf(message);
    if (typeof proxyFor !== 'string') return;
    waiting.get(proxyFor)?.resolve(readFirstProxy(String(found)));
    waiting.delete(proxyFor);
  });
  // Otherwise this process would wait for messages when it has nothing else to do.
  process.channel?.unref();

  ask = (address) => {
    const question = waiting.get(address) ?? Promise.withResolvers<string | undefined>();
    if (!waiting.has(address)) {
      waiting.set(address, question);
      process.send?.({ findProxyFor: address });
    }
    return Promise.race([question.promise, pause(PATIENCE_MS).then(() => undefined)]);
  };
}

const SCHEMES: Record<string, string> = {
  PROXY: 'http',
  HTTPS: 'https',
  SOCKS: 'socks5',
  SOCKS5: 'socks5',
};

/** Reads the answer of a browser, such as "PROXY proxy.example:8080; DIRECT". */
function readFirstProxy(answer: string) {
  const [kind = '', host] = answer.trim().split(/[\s;]+/);
  const scheme = SCHEMES[kind.toUpperCase()];
  return scheme && host ? `${scheme}://${host}` : undefined;
}
