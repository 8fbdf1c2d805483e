const STORED = 'morlavex.browser-key';
let known = '';

/**
 * The key with which this page may use its backend. It arrives in the address of the first visit.
 * Unlike a cookie, which the browser sends to all ports of this computer, it reaches no other server.
 */
export function browserKey() {
  const given = new URLSearchParams(globalThis.location?.hash.slice(1)).get('key');
  if (given) {
    known = given;
    history.replaceState(history.state, '', location.pathname + location.search);
  }
  try {
    if (given) localStorage.setItem(STORED, given);
    return known || (localStorage.getItem(STORED) ?? '');
  } catch {
    return known;
  }
}
