import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { createServer } from 'vite';
import { canvases } from '../tests/fixtures/canvases.ts';
import { canvasPage, drawLibrary, libraryRoutes } from '../tests/kit/canvas-page.ts';
import { installMissingTools } from './machine.ts';

// The clips on the canvases are drawn with it.
if (installMissingTools('ffmpeg').length > 0) process.exitCode = 1;
else await showCards();

/** Serves a page with only the canvas, which follows each change of the code. */
async function showCards() {
  const libraryDir = join(import.meta.dirname, '../node_modules/.cache/canvases');
  mkdirSync(libraryDir, { recursive: true });
  await drawLibrary(libraryDir);
  const library = libraryRoutes(libraryDir);
  const server = await createServer({
    ...canvasPage,
    server: { host: '127.0.0.1', port: 5199 },
    plugins: [
      ...(canvasPage.plugins ?? []),
      { name: 'library', configureServer: ({ middlewares }) => void middlewares.use(library) },
    ],
  });
  await server.listen();
  const [url] = server.resolvedUrls?.local ?? [];
  for (const name of Object.keys(canvases)) console.log(`${url}?canvas=${name}`);
}
