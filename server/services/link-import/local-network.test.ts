import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { expect, onTestFinished, test, vi } from 'vitest';
import { recordMp4 } from '../../testing/media-samples.ts';
import { serveSmallWeb } from '../../testing/small-web.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { createLibraryFolders, mediaFoldersOf } from '../library/library-dir.ts';
import { importLinkMedia } from './import.ts';

/**
 * Gives the test sites public names. Every other name and address of this computer stays private.
 */
vi.mock('../../utils/public-address.ts', async (original) => {
  const actual = await original<typeof import('../../utils/public-address.ts')>();
  const publicLookup: typeof actual.publicLookup = (host, options, callback) =>
    host.endsWith('.example')
      ? callback(null, [{ address: '127.0.0.1', family: 4 }])
      : actual.publicLookup(host, options, callback);
  return { ...actual, publicLookup };
});

/** A server in the local network. Each connection to it is a failure of the protection. */
async function openInside() {
  const visits: string[] = [];
  const server = createServer((socket) => {
    visits.push('a visit');
    socket.on('error', () => {}).end();
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => void server.close());
  return { visits, at: `127.0.0.1:${(server.address() as AddressInfo).port}` };
}

async function openSite(inside: string) {
  const video = (source: string) => ({
    body: `<title>Boats</title><video src="${source}"></video>`,
  });
  const list = `#EXTM3U\n#EXT-X-TARGETDURATION:2\n#EXTINF:1,\nhttp://${inside}/a.ts\n#EXT-X-ENDLIST\n`;
  const clip = recordMp4();
  const web = await serveSmallWeb((path) => {
    if (path === '/clip.mp4') return { type: 'video/mp4', body: clip };
    if (path === '/list.m3u8') return { type: 'application/x-mpegurl', body: list };
    if (path === '/film') return video('/clip.mp4');
    if (path === '/playlist') return video('/list.m3u8');
    if (path === '/redirect') return { status: 302, location: `http://${inside}/a.mp4` };
    const [, scheme] = /^\/(\w+)$/.exec(path) ?? [];
    return video(`${scheme}://${inside}/a.mp4`);
  });
  onTestFinished(web.close);
  return `http://boats.example:${new URL(web.proxy).port}`;
}

test('whatever a page says, yt-dlp gets nowhere in the local network', async () => {
  vi.stubEnv('YTDLP_PATH', execFileSync('which', ['yt-dlp'], { encoding: 'utf8' }).trim());
  for (const name of ['YTDLP_PROXY', 'HTTPS_PROXY']) vi.stubEnv(name, '');
  vi.stubEnv('NO_PROXY', '127.0.0.1,localhost');
  vi.stubEnv('HOME', temporaryFolder('home'));
  const libraryDir = temporaryFolder('links');
  createLibraryFolders(libraryDir);
  const { visits, at } = await openInside();
  const site = await openSite(at);
  const bring = (path: string) =>
    importLinkMedia({ ...mediaFoldersOf(libraryDir), url: `${site}/${path}` });
  const tries = ['redirect', 'http', 'ftp', 'rtmp', 'playlist'].map((path) =>
    expect(bring(path), path).rejects.toThrow(),
  );
  await Promise.all(tries);
  expect(visits).toEqual([]);
  expect(await bring('film')).toMatchObject({ mediaType: 'video' });
});
