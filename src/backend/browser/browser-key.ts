import { STORED_BROWSER_KEY } from '../../../shared/window-token.ts';

/**
 * The key with which this page may use its backend, stored at the first visit. Unlike a cookie, which the browser
 * sends to all ports of this computer, it reaches no other server.
 */
export function browserKey() {
  try {
    return localStorage.getItem(STORED_BROWSER_KEY) ?? '';
  } catch {
    return '';
  }
}
