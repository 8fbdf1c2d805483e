/*
 * Checks which picture addresses are found in a page's HTML and in the address of a search result.
 * For pages, whole lists are compared, so the order of the candidates matters as much as their
 * addresses.
 */
import { expect, test } from 'vitest';
import { extractEmbeddedUrlCandidates, extractHtmlImageCandidates } from './page-pictures.ts';

/**
 * Relative names replace `index.html`, so `late.png` resolves to `/today/late.png`, while
 * `/logo.png` starts at the host.
 */
const PAGE = 'https://news.example/today/index.html';

// `&amp;amp;` is escaped twice and still has to end as a single `&`. A picture inside a template
// counts, but the last tag, which is never closed, yields nothing.
test.each([
  [
    'the picture that the page calls its own comes first',
    '<img src="/logo.png"><meta property="OG:image" content="/lake.jpg?a=1&amp;amp;b=2">',
    ['https://news.example/lake.jpg?a=1&b=2', 'https://news.example/logo.png'],
  ],
  [
    'the last base holds for all of the page',
    '<img src="boat.png"><base href="https://pictures.example/2026/">',
    ['https://pictures.example/2026/boat.png'],
  ],
  [
    'pictures that load late or in several sizes',
    '<img data-src="late.png" srcset="small.jpg 1x, large.jpg 2x">',
    ['late.png', 'small.jpg', 'large.jpg'].map((name) => `https://news.example/today/${name}`),
  ],
  [
    'templates and broken markup',
    '<link rel="icon IMAGE_SRC" href="a.png"><template><p><img src=b.png></template><img src="c.png"',
    ['https://news.example/today/a.png', 'https://news.example/today/b.png'],
  ],
  ['other schemes', '<img src="data:image/png;base64,AAAA"><img src="file:///etc/passwd">', []],
])('%s', (_what, page, candidates) => {
  expect(extractHtmlImageCandidates(page, PAGE)).toEqual(candidates);
});

test('a page that opens tags without end is read only so far', () => {
  // The second picture lies behind 500,000 open tags, so a single result shows that reading
  // stopped before it.
  const page = `<img src="a.png">${'<b>'.repeat(500_000)}<img src="z.png">`;
  const start = performance.now();
  expect(extractHtmlImageCandidates(page, PAGE)).toHaveLength(1);
  expect(performance.now() - start).toBeLessThan(2000);
});

test.each([1, 2])('a search result names the picture, encoded %i times', (times) => {
  const picture = 'https://pictures.example/lake.jpg?size=2';
  const encoded = times === 1 ? picture : encodeURIComponent(picture);
  // `URLSearchParams` encodes the value once by itself, so only the second case encodes it
  // beforehand.
  const address = `https://search.example/view?${new URLSearchParams({ imgurl: encoded })}`;
  expect(extractEmbeddedUrlCandidates(address)).toContain(picture);
});
