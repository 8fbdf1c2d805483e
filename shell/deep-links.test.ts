/*
 * Checks which links yield sign-in tokens, and how a payload is held for a page. The second test
 * follows one link from the command line through delivery to forgetting, and also searches the log
 * for the token.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { pageEvents } from '../shared/page-bridge.ts';
import { createDeepLinks, extractBrowserAuthPayloadFromDeepLink } from './deep-links.ts';

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
});

// An empty `idToken` falls back to `token`, and `%20i%20` is trimmed to `i`. The scheme is
// compared together with `://`, so `morlavex-dev` doesn't match `morlavex`.
test.each([
  ['morlavex://auth?customToken=c&idToken=i', { customToken: 'c', idToken: 'i' }],
  ['MORLAVEX://any/path?token=i', { idToken: 'i' }],
  ['morlavex://x?idToken=&token=%20i%20', { idToken: 'i' }],
  ['morlavex://x?customToken=%20%20', undefined],
  ['morlavex://x', undefined],
  ['morlavex://[?customToken=c', undefined],
  ['morlavex-dev://x?customToken=c', undefined],
  ['https://x?customToken=c', undefined],
])('%s carries %o', (link, payload) => {
  expect(extractBrowserAuthPayloadFromDeepLink(link, 'morlavex')).toEqual(payload);
});

test('a payload waits for a window until the page has taken it, and no token is logged', () => {
  const links = createDeepLinks('morlavex', () => []);
  links.handleCommandLine(['node', 'other://x?token=a', 'morlavex://auth/done?token=secret']);
  const page = { send: vi.fn() };
  links.deliverPendingTo(page);
  expect(page.send).toHaveBeenCalledExactlyOnceWith(pageEvents.onBrowserAuthTokenEvent.channel, {
    idToken: 'secret',
  });

  // Delivering alone keeps the payload, so a page that loads again could still get it. Forgetting
  // is what ends that.
  links.forgetPending();
  links.deliverPendingTo(page);
  expect(page.send).toHaveBeenCalledOnce();

  const logged = JSON.stringify(vi.mocked(console.log).mock.calls);
  expect(logged).toContain('morlavex://auth/done');
  expect(logged).not.toContain('secret');
});
