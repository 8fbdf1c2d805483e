/*
 * Pins down how pasted text becomes a link in one standard spelling, and what is then read from
 * that link. The first tables cover normalizing and refusing, on which the later checks of
 * support, galleries, ids and user names build. Everything works on the text of the address alone,
 * so no test needs a network.
 */
import { expect, test } from 'vitest';
import {
  getInstagramUsername,
  getThreadsUsername,
  getXStatusId,
  getYouTubeVideoId,
} from './link-preview.ts';
import {
  extractPastedLinkUrl,
  getHostnameLogoCandidates,
  getLinkDisplayTitle,
  getLinkSupport,
  isSocialGalleryUrl,
  normalizeHttpUrl,
  threadsToInstagramUrl,
} from './link-urls.ts';

// In the bracketed film link one closing bracket is surplus after the opening one is cut off, so
// just the last is removed. `s`, `t` and `pp` are dropped only on the services that use them for
// tracking, which is why they survive on `a.org`. The query is written anew, which turns `%20`
// into `+`.
test.each([
  ['example.com/a?b=1', 'https://example.com/a?b=1'],
  ['Example.com', 'https://example.com'],
  ['(<https://example.com/a>)', 'https://example.com/a'],
  ['https://en.wikipedia.org/wiki/Boat_(film)', 'https://en.wikipedia.org/wiki/Boat_(film)'],
  ['(https://en.wikipedia.org/wiki/Boat_(film))', 'https://en.wikipedia.org/wiki/Boat_(film)'],
  ['https://x.com/ada/status/12/video/2?s=20&t=x', 'https://x.com/ada/status/12'],
  ['https://www.instagram.com/reels/Ab-1/', 'https://www.instagram.com/reel/Ab-1/'],
  [
    'https://www.youtube.com/watch?v=a&list=b&index=1&start_radio=1&si=c&t=5',
    'https://www.youtube.com/watch?v=a&t=5',
  ],
  ['https://youtube.com/playlist?list=b', 'https://youtube.com/playlist?list=b'],
  [
    'https://a.org/?utm_source=1&UTM_Medium=2&fbclid=3&hl=en&spmid=4&ref_campaign=5',
    'https://a.org',
  ],
  ['https://a.org/?s=1&t=2&pp=3&q=a%20b', 'https://a.org/?s=1&t=2&pp=3&q=a+b'],
  ['https://a.org/#:~:text=boat', 'https://a.org'],
  ['https://a.org/#part', 'https://a.org/#part'],
  ['http://8.8.8.8/x', 'http://8.8.8.8/x'],
])('%s is written %s', (text, link) => {
  expect(normalizeHttpUrl(text)).toBe(link);
});

test.each([
  '',
  undefined,
  'boat',
  '8.8.8.8',
  'ftp://a.org',
  'https://ada:pw@a.org',
  'https://',
  'http://10.0.0.1',
  'http://192.168.1.10',
  'http://127.1',
  'http://0x7f000001',
  'http://[::1]',
  'http://[::ffff:7f00:1]',
  'http://[fd00::1]',
  'http://localhost.',
  'http://nas.local/a',
])('%j is no public link', (text) => {
  expect(getLinkSupport(text)).toEqual({
    url: null,
    level: 'invalid',
    reason: 'Paste a public http(s) link.',
  });
});

// The brackets are counted once and then taken off from the end, so the time grows with the length
// of the text and not with its square. The limit is wide enough for a slow computer.
test('a long text that ends in brackets holds nobody up', () => {
  const begin = performance.now();
  expect(normalizeHttpUrl(`a.org/b${')'.repeat(100_000)}`)).toBe('https://a.org/b');
  expect(performance.now() - begin).toBeLessThan(5000);
});

test.each([
  ['\r\n https://a.org/b \n\n', 'https://a.org/b'],
  ['https://a.org/b and more', null],
  ['https://a.org/b\nhttps://a.org/c', null],
])('%j is pasted as %s', (text, link) => {
  expect(extractPastedLinkUrl(text)).toBe(link);
});

// YouTube is supported but has no gallery pattern, and on X only the path of a post counts as a
// gallery.
test.each([
  ['https://m.youtube.com/watch?v=a', 'supported', false],
  ['https://www.instagram.com/p/Ab/', 'supported', true],
  ['https://x.com/ada/status/1', 'supported', true],
  ['https://x.com/ada', 'supported', false],
  ['https://www.threads.net/@ada/post/C-1', 'supported', true],
  ['https://notx.com/ada/status/1', 'generic', false],
])('%s is %s, and a gallery: %s', (text, level, isGallery) => {
  expect([getLinkSupport(text).level, isSocialGalleryUrl(text)]).toEqual([level, isGallery]);
});

test('services are told by their hosts, and never by what stands in an address', () => {
  expect(getXStatusId('https://mobile.twitter.com/i/web/status/12')).toBe('12');
  expect(getXStatusId('https://notx.com/ada/status/12')).toBe('');
  expect(getXStatusId('https://a.org/?u=x.com/ada/status/12')).toBe('');
  // An id in a `youtu.be` path may have any length, while the one after `/shorts/` below has just
  // the six characters required.
  expect(getYouTubeVideoId('https://youtu.be/abc?t=1')).toBe('abc');
  expect(getYouTubeVideoId('https://www.youtube.com/shorts/abcdef')).toBe('abcdef');
  expect(getYouTubeVideoId('https://a.org/?v=1')).toBe('');
  expect(getInstagramUsername('instagram.com/@ada.l_1/')).toBe('ada.l_1');
  expect(getInstagramUsername('https://www.instagram.com/p/Ab/')).toBe('');
  const post = 'https://www.threads.net/@ada/post/C-1';
  expect(getThreadsUsername(post)).toBe('ada');
  expect(threadsToInstagramUrl(post)).toBe('https://www.instagram.com/p/C-1/');
});

test('a link is called by the best that is known of it', () => {
  const preview = { title: ' ', siteName: 'Boats', url: 'https://www.a.org/b' };
  expect(getLinkDisplayTitle({ preview })).toBe('Boats');
  expect(getLinkDisplayTitle({ preview: { ...preview, siteName: '' } })).toBe('a.org');
  expect(getLinkDisplayTitle({ fallback: 'Old' })).toBe('Old');
  // `twitter.com` borrows the two logos of `x.com`, but the favicon address at the end keeps the
  // link's own host.
  const [first, second, ...rest] = getHostnameLogoCandidates('https://twitter.com/a', 'https://i');
  expect([first, second]).toEqual([expect.stringMatching('twimg'), expect.stringMatching('x.svg')]);
  expect(rest).toEqual(['https://i', expect.stringContaining('domain=twitter.com&sz=256')]);
  // Plain objects inherit a property called `constructor`, which must not be taken for an alias.
  // Only the favicon address is left.
  expect(getHostnameLogoCandidates('http://constructor/')).toHaveLength(1);
});
