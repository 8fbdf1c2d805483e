/*
 * Checks which addresses the page may load, with and without the desktop bridge on `window`, and
 * how API paths get their leading slash.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { resolveApiPath, resolveMediaUrl } from './media-url.ts';

afterEach(() => vi.unstubAllGlobals());

// Each row holds the input, then the result in the application and in a browser. Other hosts, even
// without a scheme as in "//x.test", paths outside the library and inline data that isn't media
// give an empty text.
test.each([
  ['/library/images/a.png', 'app://library/images/a.png', '/library/images/a.png'],
  ['library/images/a.png', 'app://library/images/a.png', '/library/images/a.png'],
  ['app://library/images/a.png', 'app://library/images/a.png', '/library/images/a.png'],
  ['/assets/images/a.png', 'app://library/images/a.png', '/library/images/a.png'],
  ['https://x.test/library/a.png', '', ''],
  ['file:///etc/hosts', '', ''],
  ['//x.test/library/a.png', '', ''],
  ['/etc/hosts.png', '', ''],
  ['data:text/html,x', '', ''],
  ['data:image/png;base64,AA', 'data:image/png;base64,AA', 'data:image/png;base64,AA'],
  ['', '', ''],
  [undefined, '', ''],
])(
  '%s is loaded from %s in the application and from %s in a browser',
  (url, inShell, inBrowser) => {
    vi.stubGlobal('window', { morlavex: {} });
    expect(resolveMediaUrl(url)).toBe(inShell);
    vi.stubGlobal('window', {});
    expect(resolveMediaUrl(url)).toBe(inBrowser);
  },
);

test.each([
  ['api/x', '/api/x'],
  ['/api/x', '/api/x'],
  [undefined, '/api'],
])('the path of %s is %s', (path, expected) => {
  expect(resolveApiPath(path)).toBe(expected);
});
