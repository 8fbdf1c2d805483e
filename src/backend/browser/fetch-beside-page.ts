import { Failure } from '../../../shared/failure.ts';
import { WINDOW_TOKEN_HEADER } from '../../../shared/window-token.ts';
import { browserKey } from './browser-key.ts';

/**
 * `fetch` for a page in a browser, whose server is the backend. It has a clear error for a lost
 * connection.
 */
export async function fetchBesidePage(path: string, { headers, ...request }: RequestInit) {
  const withKey = new Headers(headers);
  withKey.set(WINDOW_TOKEN_HEADER, browserKey());
  try {
    return await fetch(path, { headers: withKey, ...request });
  } catch (cause) {
    if (!(cause instanceof TypeError)) throw cause;
    throw new Failure(
      "The server of this page can't be reached. Check your connection and try again.",
      { code: 'BACKEND_UNREACHABLE', cause },
    );
  }
}
