import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import express from 'express';
import { build, type InlineConfig } from 'vite';
import { libraryFileRoutes } from '../../server/routes/library-files.ts';
import { canvases } from '../fixtures/canvases.ts';
import { drawClips } from '../fixtures/draw-clips.ts';
import { drawPictures } from '../fixtures/draw-pictures.ts';
import { makeOnce } from './run-folder.ts';

const root = join(import.meta.dirname, '../..');

/** The build settings for a page with only a part of the window. `page` replaces the start script. */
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
export const canvasPage = partOfWindow('/tests/canvas-page/index.tsx');

/** Serves a page with only the canvas, showing a prepared one, for example `?canvas=failures`. */
export const serveCanvasPage = async () =>
  serve('canvas', canvasPage, libraryRoutes(await makeOnce('canvas-library', drawLibrary)));

export const serveEditorPage = () => serve('editor', partOfWindow('/src/editor/editor-page.tsx'));

export const serveKitPage = () => serve('kit', partOfWindow('/src/ui/kit-page.tsx'));

export const serveCoachmarkPage = () =>
  serve('coachmark', partOfWindow('/src/onboarding/coachmark/coachmark-page.tsx'));

/** Builds and serves a page. Without the build, each page would load hundreds of modules. */
async function serve(name: string, page: InlineConfig, library = express()) {
  const folder = await makeOnce(`${name}-page`, (outDir) =>
    // Not minified, because tests count renderings by the names of components.
    build({ ...page, build: { outDir, copyPublicDir: false, minify: false } }),
  );
  const files = [folder, join(root, 'src/public')].map((path) => express.static(path));
  const server = express()
    .use(library, ...files)
    .listen(0, '127.0.0.1');
  await once(server, 'listening');
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
    close: () => void server.close(),
  };
}

export async function drawLibrary(libraryDir: string) {
  for (const make of Object.values(canvases)) {
    await drawPictures(libraryDir, make());
    await drawClips(libraryDir, make());
  }
}

/** Serves the media of a library folder with the backend's route. */
export const libraryRoutes = (libraryDir: string) =>
  express().use('/library', libraryFileRoutes({ libraryDir }));
