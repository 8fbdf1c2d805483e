import { connect } from 'node:net';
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
  const waiting = new Map<string, PromiseWithResolvers<Way[]>>();
  process.on('message', (message) => {
    const { proxyFor, found } = fieldsOf(message);
    if (typeof proxyFor !== 'string') return;
    waiting.get(proxyFor)?.resolve(readWays(String(found)));
    waiting.delete(proxyFor);
  });
  // Otherwise this process would wait for messages when it has nothing else to do.
  process.channel?.unref();

  ask = async (address) => {
    const question = waiting.get(address) ?? Promise.withResolvers<Way[]>();
    if (!waiting.has(address)) {
      waiting.set(address, question);
      process.send?.({ findProxyFor: address });
    }
    return firstLiving(await Promise.race([question.promise, pause(PATIENCE_MS).then(() => [])]));
  };
}

/** A way to a service: through this proxy, or directly. */
type Way = string | undefined;

const SCHEMES: Record<string, string> = {
  PROXY: 'http',
  HTTPS: 'https',
  SOCKS: 'socks5',
  SOCKS5: 'socks5',
};

/** Reads the answer of a browser, such as "PROXY proxy.example:8080; DIRECT". */
function readWays(answer: string): Way[] {
  return answer.split(';').flatMap((way): Way[] => {
    const [kind = '', host] = way.trim().split(/\s+/);
    if (kind.toUpperCase() === 'DIRECT') return [undefined];
    const scheme = SCHEMES[kind.toUpperCase()];
    return scheme && host ? [`${scheme}://${host}`] : [];
  });
}

/** The first way that works, as a browser takes it. The only one is taken without a look. */
async function firstLiving(ways: readonly Way[]): Promise<Way> {
  for (const way of ways.slice(0, -1)) if (!way || (await isLiving(way))) return way;
  return ways.at(-1);
}

const REMEMBERED_MS = 60_000;
const LONGEST_CONNECT_MS = 1000;
const looks = new Map<string, { at: number; living: Promise<boolean> }>();

/** Whether a proxy takes connections. Looked up once a minute, since each request asks. */
function isLiving(proxy: string) {
  const known = looks.get(proxy);
  if (known && Date.now() - known.at < REMEMBERED_MS) return known.living;
  const { hostname, port, protocol } = new URL(proxy);
  const living = new Promise<boolean>((answer) => {
    const socket = connect({
      host: hostname.replace(/^\[|\]$/g, ''),
      port: Number(port) || (protocol === 'https:' ? 443 : protocol === 'http:' ? 80 : 1080),
      timeout: LONGEST_CONNECT_MS,
    });
    const end = (isOpen: boolean) => {
      socket.destroy();
      answer(isOpen);
    };
    socket
      .once('connect', () => end(true))
      .once('error', () => end(false))
      .once('timeout', () => end(false));
  });
  looks.set(proxy, { at: Date.now(), living });
  return living;
}
