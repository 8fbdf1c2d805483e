import type { Dispatcher } from 'undici';
import application from '../../package.json' with { type: 'json' };
import { fieldsOf } from '../../shared/fields.ts';

const OWN_NAME = `Morlavex/${application.version}`;
/** The names that `fetch` gives itself. Some hosts refuse programs that they don't know. */
const NAMES_OF_FETCH: unknown[] = ['undici', 'node'];

/** Sends the application's own name and version with each request that gives no other. */
export const withOwnName: Dispatcher.DispatcherComposeInterceptor =
  (send) => (request, handler) => {
    const headers = fieldsOf(request.headers) as Record<string, string>;
    return NAMES_OF_FETCH.includes(headers['user-agent'])
      ? send({ ...request, headers: { ...headers, 'user-agent': OWN_NAME } }, handler)
      : send(request, handler);
  };
