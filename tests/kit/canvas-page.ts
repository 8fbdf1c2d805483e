import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import express from 'express';
import { build, createServer, type InlineConfig } from 'vite';
import { libraryFileRoutes } from '../../server/routes/library-files.ts';
import { canvases } from '../fixtures/canvases.ts';
import { drawClips } from '../fixtures/draw-clips.ts';
import { drawPictures } from '../fixtures/draw-pictures.ts';

const root = join(import.meta.dirname, '../..');

/** A part of the window alone; `page` takes the place of the application's start. */
const partOfWindow = (page: string): InlineConfig => ({
  root,
  logLevel: 'error',
  plugins: [
    {
      name: 'part-of-window',
      transformIndexHtml: {
        order: 'pre',
        handler: (html) => html.replace('/src/main.tsx', page),
      },
    },
  ],
});
const canvasPage = partOfWindow('/src/canvas/canvas-page.tsx');

/** Serves the canvas alone, with one of the prepared canvases on it: `?canvas=failures`. */
export const serveCanvasPage = async () => serve(canvasPage, await drawLibrary());

export const serveEditorPage = () => serve(partOfWindow('/src/editor/editor-page.tsx'));

export const serveKitPage = () => serve(partOfWindow('/src/ui/kit-page.tsx'));

export const serveCoachmarkPage = () =>
  serve(partOfWindow('/src/onboarding/coachmark/coachmark-page.tsx'));

/** Built first: module by module, a page takes many times as long to open. */
async function serve(page: InlineConfig, library = express()) {
  const folder = mkdtempSync(join(tmpdir(), 'morlavex-page-'));
  await build({
    ...page,
    // Tests count what is rendered by the names of the components.
    build: { outDir: folder, copyPublicDir: false, minify: false },
  });
  const files = [folder, join(root, 'src/public')].map((path) => express.static(path));
  const server = express()
    .use(library, ...files)
    .listen(0, '127.0.0.1');
  await once(server, 'listening');
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
    close() {
      server.close();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

/** Pictures come from a library of its own, through the backend's own route. */
async function drawLibrary() {
  const libraryDir = join(tmpdir(), 'morlavex-canvases');
  mkdirSync(libraryDir, { recursive: true });
  for (const make of Object.values(canvases)) {
    await drawPictures(libraryDir, make());
    await drawClips(libraryDir, make());
  }
  return express().use('/library', libraryFileRoutes({ libraryDir }));
}

if (import.meta.main) {
  const library = await drawLibrary();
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
