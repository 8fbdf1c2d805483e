/*
 * Calls the composer's sendFiles directly, with a fetchBackend that leads to a running backend.
 * One mixed delivery is accepted, and two are refused because of a single file in each. What came
 * of them is read from the answer and from the project's folder on disk.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { sendFiles } from '../src/assistant/composer/send-files.ts';
import { openAssistantWindow } from './kit/assistant-window.ts';

test('in a browser the page itself brings documents to the project and media to the library', async () => {
  const shape = { width: 64, height: 36, channels: 3, background: 'teal' } as const;
  const picture = await sharp({ create: shape }).png().toBuffer();
  const { base, own } = await openAssistantWindow(picture);
  const { origin } = new URL(base);
  // The window's own headers are spread last, so they win over a header of the same name in the
  // request.
  const fetchBackend = (path: string, request: RequestInit) =>
    fetch(origin + path, { ...request, headers: { ...request.headers, ...own } });
  // The documents go into the folder of this project, so it has to exist before anything is sent.
  await fetchBackend('/api/workflows', {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ id: 'film', title: 'Film', account: { id: 'ada' } }),
  });
  const to = { fetchBackend, workflowId: 'film', account: { uid: 'ada' } };

  const script = new File(['The boat is called *Marigold*.'], 'Drehbuch ü.md');
  const boat = new File([picture], 'boat.png', { type: 'image/png' });
  // Not every system knows the type of a photo from a phone.
  const photo = new File([readFileSync('tests/fixtures/photo.heic')], 'IMG_4712.HEIC');
  // Documents and media come back apart, the media in the order in which they were given. The HEIC
  // photo keeps its name but is stored as a JPEG, which its type and address show.
  expect(await sendFiles([boat, script, photo], to)).toEqual({
    documents: [
      { name: expect.any(String), relativePath: expect.stringMatching(/^docs\/.+\.md$/) },
    ],
    media: [
      {
        name: 'boat.png',
        mediaType: 'image/png',
        url: expect.stringMatching(/^\/library\/images\//),
      },
      {
        name: 'IMG_4712.HEIC',
        mediaType: 'image/jpeg',
        url: expect.stringMatching(/^\/library\/images\/.+\.jpg$/),
      },
    ],
  });

  const program = new File(['MZ'], 'boat.exe');
  await expect(sendFiles([script, program], to)).rejects.toThrow('Unsupported document type');
  // The one document is from the first delivery. The script came before the program in the refused
  // one and was still not stored, so the files are checked before any is sent.
  expect(readdirSync(join(process.env.LIBRARY_DIR!, 'workspaces/film/docs'))).toHaveLength(1);

  // The file only claims to have 150 MB, which is enough to exceed the limit without holding that
  // much in memory.
  const film = Object.defineProperty(new File([], 'film.mp4', { type: 'video/mp4' }), 'size', {
    value: 150 * 1024 * 1024,
  });
  const refused = sendFiles([script, film], to);
  await expect(refused).rejects.toThrow('Media files must be no larger than 100 MB');
});
