import { Agent, type Dispatcher, Pool, ProxyAgent, setGlobalDispatcher } from 'undici';
import { findProxy } from './find-proxy.ts';
import { withOwnName } from './own-name.ts';
import { trustSystemCertificates } from './system-certificates.ts';

const THIS_COMPUTER = /^(?:localhost|127(?:\.\d+){3}|\[::1\])$/;

/**
 * Connections that go out as those of the window do: through the system's proxy, if there is one, and with the
 * certificates that the system trusts. `refuse` says whether a host must not be reached through a proxy.
 */
export function createConnections(
  options: Agent.Options = {},
  refuse: (hostname: string) => Promise<Error | undefined> = async () => undefined,
): Dispatcher {
  const proxies = new Map<string, ProxyAgent>();

  async function findWay(origin: URL) {
    if (origin.protocol === 'https:') await trustSystemCertificates();
    const proxy = THIS_COMPUTER.test(origin.hostname) ? undefined : await findProxy(origin.href);
    if (!proxy) return undefined;
    const refusal = await refuse(origin.hostname);
    if (refusal) throw refusal;
    const agent =
      proxies.get(proxy) ??
      new ProxyAgent({ ...options, uri: proxy, clientFactory: connectToProxy });
    proxies.set(proxy, agent);
    return agent;
  }

  const chooseWay: Dispatcher.DispatcherComposeInterceptor =
    (connectDirectly) => (request, handler) => {
      const origin = new URL(String(request.origin));
      // The processes of the application ask each other all the time.
      if (origin.protocol === 'http:' && THIS_COMPUTER.test(origin.hostname)) {
        return connectDirectly(request, handler);
      }
      findWay(origin).then(
        (proxy) => {
          if (proxy) proxy.dispatch(request, handler);
          else connectDirectly(request, handler);
        },
        (error) => handler.onResponseError?.(undefined as never, error),
      );
      return true;
    };
  return new Agent(options).compose(chooseWay, withOwnName);
}

/** Names the refusal of a proxy, which would otherwise look like a request that was broken off. */
function connectToProxy(address: URL, options: object) {
  const pool = new Pool(address, options);
  const connect: Connect = pool.connect.bind(pool);
  return Object.assign(pool, {
    async connect(request: Dispatcher.ConnectOptions) {
      const answer = await connect(request);
      if (answer.statusCode === 200) return answer;
      answer.socket.destroy();
      throw Object.assign(new Error(`The proxy answers ${answer.statusCode}`), {
        code: 'PROXY_REFUSED',
      });
    },
  });
}

type Connect = (request: Dispatcher.ConnectOptions) => Promise<Dispatcher.ConnectData>;

/** Lets every other request of this process take the same way. */
export const routeAllRequests = () => setGlobalDispatcher(createConnections());
