import { beforeEach, expect, test, vi } from 'vitest';
import { PNG } from '../../testing/media-samples.ts';
import { fetchPublicly } from '../../utils/public-fetch.ts';
import { extractOpenGraphFromHtml } from './page-tags.ts';
import { fetchLinkPreview } from './preview.ts';
import { getOEmbedEndpoint, previewFromOEmbed } from './preview-sources.ts';
import { fetchPreviewWithPictures } from './shown-preview.ts';

vi.mock('../../utils/public-fetch.ts');

type Answers = Record<string, { status?: number; type?: string; body?: unknown; agent?: RegExp }>;

/** The pages of the test web, by the beginnings of their addresses. */
function serve(answers: Answers) {
  vi.mocked(fetchPublicly).mockImplementation(async (address, { headers } = {}) => {
    const agent = new Headers(headers as never).get('user-agent') ?? '';
    const found = Object.entries(answers).find(
      ([start, answer]) => address.startsWith(start) && (answer.agent?.test(agent) ?? true),
    );
    if (!found) throw new TypeError('fetch failed');
    const { status = 200, type = 'text/html', body = '' } = found[1];
    const isWritten = typeof body === 'string' || body instanceof Uint8Array;
    const content = isWritten ? (body as string) : JSON.stringify(body);
    const response = new Response(content, { status, headers: { 'Content-Type': type } });
    Object.defineProperty(response, 'url', { value: address });
    return response as never;
  });
}

beforeEach(() => {
  vi.spyOn(console, 'warn').mockReturnValue();
});

test('a page says what it is called and how it looks', () => {
  const html = `<title>Old</title><meta content="Don't &amp;amp; &#x1F6A2;" property="og:title">
    <meta name=description content=' A  boat
    "here" '><meta property="og:image" content="/boat.png?a=1&amp;b=2"><link rel="shortcut icon" href="i.ico">`;
  expect(extractOpenGraphFromHtml(html, 'https://a.org/b/c')).toEqual({
    url: 'https://a.org/b/c',
    title: "Don't &amp; 🚢",
    description: 'A boat "here"',
    siteName: '',
    imageUrl: 'https://a.org/boat.png?a=1&b=2',
    faviconUrl: 'https://a.org/b/i.ico',
  });
  const plain = extractOpenGraphFromHtml('<title>A <b>boat</title>', 'https://a.org');
  expect(plain).toMatchObject({ imageUrl: null, faviconUrl: expect.stringContaining('a.org') });
  expect(extractOpenGraphFromHtml('<b>'.repeat(500_000), 'https://a.org').title).toBe('');
});

test.each([
  ['its answer', 'text/html; charset=windows-1251', '<title>Лодка</title>'],
  ['itself', 'text/html', '<meta charset="windows-1251"><title>Лодка</title>'],
])('the title of a page is read in the alphabet that %s names', async (_, type, html) => {
  const body = Uint8Array.from(html, (letter) => {
    const code = letter.codePointAt(0)!;
    return code < 128 ? code : code - 0x0410 + 0xc0;
  });
  serve({ 'https://a.org': { type, body } });
  expect(await fetchLinkPreview('https://a.org/boat')).toMatchObject({ title: 'Лодка' });
});

test.each<[string, Answers, object]>([
  ['https://a.org/gone', { 'https://a.org': { status: 404 } }, { title: '', support: 'generic' }],
  ['https://a.org/b.pdf', { 'https://a.org': { type: 'application/pdf' } }, { imageUrl: null }],
  ['https://a.org/off', {}, { url: 'https://a.org/off' }],
  [
    'https://x.com/ada/status/1',
    {
      'https://api.fxtwitter.com/status/1': {
        body: {
          tweet: { text: 'Boats!', author: { name: 'Ada' }, media: { photos: [{ url: 'p' }] } },
        },
      },
    },
    { title: 'Boats!', siteName: 'Ada on X', imageUrl: 'p', support: 'supported' },
  ],
  [
    'https://www.youtube.com/watch?v=a',
    {
      'https://www.youtube.com/oembed': { status: 401 },
      'https://www.youtube.com/watch': { body: '<meta property="og:title" content="Film">' },
    },
    { title: 'Film' },
  ],
  [
    'https://www.instagram.com/p/Ab/',
    {
      'https://www.instagram.com/p/Ab/': { agent: /Twitterbot/, body: '<title>A boat</title>' },
      'https://www.instagram.com/': { body: '<title>Login • Instagram</title>' },
    },
    { title: 'A boat' },
  ],
  [
    'https://www.instagram.com/ada/',
    {
      'https://www.instagram.com/ada/': {
        body: `<title>Instagram</title>{"username":"ada","biography":"Boats \\u2693","profile_pic_url_hd":"https:\\/\\/i\\/a"}`,
      },
    },
    { title: '@ada', description: 'Boats ⚓', imageUrl: 'https://i/a' },
  ],
])('%s has a preview', async (link, answers, preview) => {
  serve(answers);
  expect(await fetchLinkPreview(link)).toMatchObject(preview);
});

test('a preview brings its pictures along, as far as they are any', async () => {
  const png = Buffer.from(PNG.split(',').at(-1)!, 'base64');
  serve({
    'https://a.org/boats': {
      body: '<meta property="og:image" content="/boat.png"><link rel="icon" href="/icon.png">',
    },
    'https://a.org/boat.png': { type: 'image/png', body: png },
    'https://a.org/icon.png': { type: 'image/png', body: 'no picture' },
  });
  const inside = expect.stringMatching(/^data:image\/webp;base64,/);
  expect(await fetchPreviewWithPictures('https://a.org/boats')).toMatchObject({
    imageUrl: inside,
    faviconUrl: '',
  });
});

test('nothing is asked about what is no public link', async () => {
  vi.mocked(fetchPublicly).mockClear();
  await expect(fetchLinkPreview('http://10.0.0.1/a')).rejects.toMatchObject({
    code: 'LINK_IMPORT_FAILED',
    statusCode: 400,
    message: 'Paste a public http(s) link.',
  });
  expect(fetchPublicly).not.toHaveBeenCalled();
});

test.each([
  ['tiktok', { data: { author: { nickname: 'Ada' }, cover: 'c' } }, { title: 'Video by Ada' }],
  ['tiktok', { data: { cover: 'c' } }, { title: 'TikTok', siteName: 'TikTok' }],
  [
    'reddit',
    { title: 'Boats &amp; kites', author_name: 'ada', html: '<a href="/r/boats/x">' },
    { title: 'Boats & kites', description: 'u/ada in r/boats', siteName: 'r/boats' },
  ],
  ['oembed', { author_name: 'Ada', provider_name: 'Vimeo' }, { title: 'Ada', siteName: 'Vimeo' }],
] as const)('%s says %o', (kind, payload, fields) => {
  expect(previewFromOEmbed(kind, payload, 'https://a.org')).toMatchObject(fields);
});

test.each([
  ['https://x.com/ada', undefined],
  ['https://a.org/?v=1', undefined],
  ['https://vimeo.com/1', 'oembed'],
  ['https://www.threads.net/@ada/post/1', 'threads'],
])('%s is asked about at %s', (link, kind) => {
  expect(getOEmbedEndpoint(link)?.kind).toBe(kind);
});
