/*
 * Runs whole imports and previews against a small web served on this computer, with a shell script
 * in the place of yt-dlp in most tests. `openLibrary` sets up the web, an empty library and a
 * folder for downloads, and returns `bring`, which imports a link and collects its progress.
 * `scriptYtDlp` decides what the downloader leaves behind or complains about. Both work through
 * environment variables, which are reset after each test, so a variable that a test wants to
 * differ from `openLibrary` must be set after it.
 */
import { chmodSync, existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fetch, ProxyAgent } from 'undici';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import type { LinkImportProgress } from '../../../shared/link-downloads.ts';
import { PNG, recordMp4 } from '../../testing/media-samples.ts';
import { serveSmallWeb, type WebPage } from '../../testing/small-web.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { startPublicProxy } from '../../utils/public-proxy.ts';
import { createLibraryFolders, mediaFoldersOf } from '../library/library-dir.ts';
import { cancelLinkImport, importLinkMedia } from './import.ts';
import { fetchLinkPreview } from './preview.ts';

// Without this, a test would inherit the script, proxy and temporary folder of the one before.
afterEach(() => vi.unstubAllEnvs());

/**
 * PNG is a data URL; the bytes are in the part after the comma.
 */
const png = Buffer.from(PNG.split(',').at(-1)!, 'base64');
const clip = recordMp4();

async function openLibrary(pages: Record<string, WebPage> = {}) {
  const web = await serveSmallWeb(pages);
  onTestFinished(web.close);
  vi.stubEnv('YTDLP_PROXY', web.proxy);
  const libraryDir = temporaryFolder('links');
  // `tmpdir()` reads this variable on Linux and macOS, so the import makes its folder here and
  // `leftovers` sees just the folders of this test.
  vi.stubEnv('TMPDIR', temporaryFolder('downloads'));
  createLibraryFolders(libraryDir);
  const folders = mediaFoldersOf(libraryDir);
  const progress: LinkImportProgress[] = [];
  // Two calls without a node id stand for the same node, which the test of cancelling relies on.
  const bring = (url: string, nodeId = 'link') =>
    importLinkMedia({ ...folders, url, nodeId, onProgress: (event) => progress.push(event) });
  return { ...web, folders, progress, bring };
}

/** Replaces yt-dlp by a shell script, which gets the download's folder as $FOLDER. */
function scriptYtDlp(script: string, version = '2026.01.01') {
  const folder = temporaryFolder('yt-dlp');
  const path = join(folder, 'yt-dlp');
  // The questions for the version and for the details are answered before the given script, so
  // that script runs for downloads alone. `Boats` is the title that tests expect back.
  writeFileSync(
    path,
    `#!/bin/sh
    case "$*" in
      *--version*) echo ${version}; exit;;
      *--dump-single-json*) echo '{"title":"Boats"}'; exit;;
    esac
    ${script}
    `,
  );
  chmodSync(path, 0o755);
  writeFileSync(join(folder, 'clip.mp4'), clip);
  writeFileSync(join(folder, 'still.jpg'), png);
  vi.stubEnv('YTDLP_PATH', path);
  // $MEDIA holds the samples, and a place for notes that a test reads afterwards. Names without a
  // folder, such as `a.mp4`, land in the script's working directory, where the import must find
  // them.
  vi.stubEnv('MEDIA', folder);
}

/**
 * Asks Linux's /proc. A process without an entry there counts as ended.
 */
function isRunning(pid: number) {
  try {
    // A process that has ended but was not collected by its parent counts as ended.
    return !/^State:\s+Z/m.test(readFileSync(`/proc/${pid}/status`, 'utf8'));
  } catch {
    return false;
  }
}

/**
 * The prefix must match the one in import.ts, or the checks for an empty list would pass without
 * proving anything.
 */
const leftovers = () => readdirSync(tmpdir()).filter((name) => name.startsWith('morlavex-link-'));

test('the film of a page comes into the library, with where it comes from', async () => {
  vi.stubEnv('YTDLP_PATH', '');
  const { bring, folders, progress } = await openLibrary({
    'http://boats.example/film': {
      body: '<title>Boats</title><video src="http://boats.example/film.mp4"></video>',
    },
    'http://boats.example/film.mp4': { type: 'video/mp4', body: clip },
  });
  // The tracking parameter must be gone from `sourceUrl` below.
  const result = await bring('http://boats.example/film?utm_source=x');
  expect(result).toMatchObject({
    mediaType: 'video',
    sourceUrl: 'http://boats.example/film',
    title: expect.stringMatching(/^Boats/),
  });
  expect(existsSync(join(folders.videosDir, result.filename))).toBe(true);
  expect(progress.map(({ phase }) => phase)).toContain('downloading');
  expect(progress.at(-1)).toMatchObject({ label: 'Saving to library', nodeId: 'link' });
});

test('the address of a picture may have no ending', async () => {
  vi.stubEnv('YTDLP_PATH', '');
  // Without an extension the type has to come from the answer or from the file's content.
  const address = 'http://boats.example/photo-1502602898657?w=800';
  const { bring } = await openLibrary({ [address]: { type: 'image/png', body: png } });
  expect(await bring(address)).toMatchObject({ mediaType: 'image', mimeType: 'image/png' });
});

// In the second case d10.jpg and d2.jpg share their stems with clips, so they are thumbnails and
// two clips remain. In the third, d3.jpg goes for the same reason; two pictures are left, and
// several pictures win over the clip.
test.each<[string, string, object]>([
  [
    'http://boats.example/gallery',
    'cp $MEDIA/still.jpg download.jpg; cp $MEDIA/still.jpg other.jpg',
    { mediaType: 'image', urls: [expect.any(String), expect.any(String)], title: 'Boats' },
  ],
  [
    'two clips with their stills',
    'for n in 10 2; do cp $MEDIA/clip.mp4 d$n.mp4; cp $MEDIA/still.jpg d$n.jpg; done',
    { mediaType: 'video', urls: [expect.any(String), expect.any(String)] },
  ],
  [
    'a set of pictures with a clip in it',
    'for n in 1 2 3; do cp $MEDIA/still.jpg d$n.jpg; done; cp $MEDIA/clip.mp4 d3.mp4',
    { mediaType: 'image', urls: [expect.any(String), expect.any(String)] },
  ],
])('%s is saved as what it is', async (_, script, result) => {
  scriptYtDlp(script);
  const { bring } = await openLibrary();
  expect(await bring('http://boats.example/post')).toMatchObject(result);
});

// In the last case yt-dlp succeeds and leaves a picture. One picture for one film that was too
// large is taken for its thumbnail, so the answer is still 413.
test.each([
  ['echo "ERROR: login required" >&2; exit 1', 422, 'This site requires a logged-in browser'],
  ['echo "ERROR: a boat sank" >&2; exit 1', 422, 'a boat sank'],
  ['echo no > words.txt', 400, 'a file type Morlavex cannot import yet'],
  ['true', 400, 'without a media file'],
  [
    'echo "[download] File is larger than max-filesize (9 bytes > 1 bytes). Aborting."; cp $MEDIA/still.jpg a.jpg',
    ...([413, 'larger than Morlavex can import'] as const),
  ],
])('%s is told in a sentence', async (script, statusCode, message) => {
  scriptYtDlp(script);
  const { bring } = await openLibrary();
  await expect(bring('http://boats.example/post')).rejects.toMatchObject({
    statusCode,
    message: expect.stringContaining(message),
  });
  // The download folder must be removed after a failure as well.
  expect(leftovers()).toEqual([]);
});

test.each([
  [
    'yt-dlp sees',
    'echo "[download] File is larger than max-filesize (9 bytes > 1 bytes). Aborting."',
  ],
  ['shows while it is coming', 'truncate -s 101M download.mp4.part; sleep 60'],
])('of a film that is too large, which %s, a smaller size is taken', async (_, refuse) => {
  // The script gives a clip only if its arguments contain `res:480`, so the import passes only by
  // asking again for a smaller size. In the second case the partial file grows to 101 MB and the
  // script then sleeps, so it has to be stopped while it runs.
  scriptYtDlp(`case "$*" in *res:480*) cp $MEDIA/clip.mp4 download.mp4;; *) ${refuse};; esac`);
  const { bring } = await openLibrary();
  // Instagram is among the services that must yield a video with sound, so it is tried besides an
  // ordinary site.
  for (const link of ['http://boats.example/post', 'https://www.instagram.com/reel/C1aBcDeFgHi/']) {
    expect(await bring(link)).toMatchObject({ mediaType: 'video' });
  }
});

test('without FFmpeg a film comes with its sound, or says what is missing', async () => {
  // The quotes in the pattern keep the shell from reading `[` as the start of a character set. In
  // the other branch, a.f1.mp4 and a.f2.m4a share the stem `a`, which marks them as a clip and its
  // separate sound.
  scriptYtDlp(
    'case "$*" in *"-f b[vcodec"*) cp $MEDIA/clip.mp4 a.mp4;; *) cp $MEDIA/clip.mp4 a.f1.mp4; echo > a.f2.m4a;; esac',
  );
  const { bring } = await openLibrary();
  // Points to a program that doesn't exist, so FFmpeg is missing even on a computer that has it.
  vi.stubEnv('FFMPEG_PATH', '/nowhere/ffmpeg');
  expect(await bring('http://boats.example/film')).toMatchObject({ mediaType: 'video' });
  await expect(bring('https://www.instagram.com/reel/C1aBcDeFgHi/')).rejects.toMatchObject({
    code: 'FFMPEG_MISSING',
  });
});

test('a cancelled download is gone with all that it had started, and can begin anew', async () => {
  // The script starts a child of its own and notes its process id, since ending the shell alone
  // would leave the child running.
  scriptYtDlp('sleep 60 & echo $! > $MEDIA/child; wait');
  const { bring } = await openLibrary();
  const importing = bring('http://boats.example/post');
  const child = join(process.env.MEDIA!, 'child');
  // Waits for the line break too, so that a half-written number isn't read.
  await expect.poll(() => existsSync(child) && readFileSync(child, 'utf8')).toMatch(/\d+\n/);
  // The node is still busy, so a second import is refused and the first goes on.
  await expect(bring('http://boats.example/post')).rejects.toMatchObject({ statusCode: 409 });
  expect(cancelLinkImport('link')).toBe(true);
  await expect(importing).rejects.toMatchObject({ code: 'LINK_CANCELLED', statusCode: 499 });
  const pid = Number(readFileSync(child, 'utf8'));
  await expect.poll(() => isRunning(pid)).toBe(false);
  expect(leftovers()).toEqual([]);
  // The node has no import any more, so there is nothing to cancel.
  expect(cancelLinkImport('link')).toBe(false);
  scriptYtDlp('cp $MEDIA/clip.mp4 download.mp4');
  expect(await bring('http://boats.example/post')).toMatchObject({ mediaType: 'video' });
});

test('cookies that can’t be read are left out', async () => {
  // Fails just when cookies are asked for, so success proves that the second attempt went without
  // them.
  scriptYtDlp(
    'case "$*" in *--cookies-from-browser*) echo "could not find firefox cookies database" >&2; exit 1;; esac; cp $MEDIA/clip.mp4 a.mp4',
  );
  vi.stubEnv('YTDLP_COOKIES_FROM_BROWSER', 'firefox');
  const { bring, progress } = await openLibrary();
  await bring('http://boats.example/post');
  const labels = progress.map(({ label }) => label);
  expect(labels).toContain('Using browser cookies');
  expect(labels).toContain('Retrying without browser cookies');
});

// Cookies are given from a certain version on; a version that can't be read as a date counts as
// too old.
test.each([
  ['2023.03.04', false],
  ['2023.07.06', true],
  ['a version of its own', false],
])('yt-dlp %s is given cookies: %s', async (version, isGiven) => {
  scriptYtDlp(
    'case "$*" in *--cookies*) cp $MEDIA/clip.mp4 a.mp4;; *) echo "ERROR: login required" >&2; exit 1;; esac',
    version,
  );
  vi.stubEnv('YTDLP_COOKIES_FROM_BROWSER', 'firefox');
  const { bring } = await openLibrary();
  // A failure becomes its message, so that one variable holds either outcome.
  const answer = await bring('http://boats.example/post').catch(({ message }) => message);
  if (isGiven) expect(answer).toMatchObject({ mediaType: 'video' });
  else expect(answer).toContain('Update yt-dlp, then retry.');
});

test('the password of the proxy isn’t in the list of processes', async () => {
  // Notes both ways in which the script could learn the proxy: its arguments and its environment.
  scriptYtDlp('cp $MEDIA/clip.mp4 a.mp4; echo "$*" "$https_proxy" > $MEDIA/seen');
  const { bring, proxy } = await openLibrary();
  vi.stubEnv('YTDLP_PROXY', proxy.replace('//', '//ada:s3cret@'));
  await bring('http://boats.example/post');
  expect(readFileSync(join(process.env.MEDIA!, 'seen'), 'utf8')).not.toContain('s3cret');
});

test('a proxy on this computer doesn’t lead a preview back to it', async () => {
  const { asked } = await openLibrary({
    'http://boats.example/a': { status: 302, location: 'http://127.0.0.1:8080/b' },
    'http://127.0.0.1:8080/b': { body: '<title>Secret</title>' },
  });
  vi.spyOn(console, 'warn').mockReturnValue();
  expect(await fetchLinkPreview('http://boats.example/a')).toMatchObject({ title: '' });
  // Just the first address was asked for, so the redirect was not followed.
  expect(asked).toEqual(['http://boats.example/a']);
});

test('a page can’t lead a download to this computer', async () => {
  vi.stubEnv('YTDLP_PROXY', '');
  vi.stubEnv('HTTPS_PROXY', '');
  const secret = await serveSmallWeb({});
  onTestFinished(secret.close);
  const proxy = await startPublicProxy();
  onTestFinished(proxy.close);
  for (const address of [secret.proxy, secret.proxy.replace('127.0.0.1', 'localhost')]) {
    // A proxy can be used through a tunnel or by plain forwarding, and both must refuse.
    for (const proxyTunnel of [true, false]) {
      const dispatcher = new ProxyAgent({ uri: proxy.url, proxyTunnel });
      // A refused tunnel makes `fetch` fail, noted as 0, while a refused plain request is answered
      // with 403.
      const answer = await fetch(address, { dispatcher }).catch(() => ({ status: 0 }));
      expect([0, 403]).toContain(answer.status);
    }
  }
  // The status alone would not prove it: the server itself must not have been reached.
  expect(secret.asked).toEqual([]);
});
