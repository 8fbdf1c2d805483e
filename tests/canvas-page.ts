import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import express from 'express';
import { createServer } from 'vite';
import { libraryFileRoutes } from '../server/routes/library-files.ts';
import { canvases } from './fixtures/canvases.ts';
import { drawClips } from './fixtures/draw-clips.ts';
import { drawPictures } from './fixtures/draw-pictures.ts';

/**
 * Serves the canvas alone, with one of the prepared canvases on it: `?canvas=failures`. Pictures
 * come from a library of its own, through the backend's own route.
 */
export async function serveCanvasPage(port = 0) {
  const libraryDir = join(tmpdir(), 'morlavex-canvases');
  mkdirSync(libraryDir, { recursive: true });
  for (const make of Object.values(canvases)) {
    await drawPictures(libraryDir, make());
    await drawClips(libraryDir, make());
  }

  // Each its own: tests start several of these at once.
  const cacheDir = mkdtempSync(join(tmpdir(), 'morlavex-canvas-page-'));
  const server = await createServer({
    root: join(import.meta.dirname, '..'),
    logLevel: 'error',
    cacheDir,
    // Known beforehand: finding a package late would load React twice.
    optimizeDeps: {
      entries: ['src/canvas/canvas-page.tsx'],
      include: ['react', 'react-dom/client', 'react/jsx-dev-runtime', 'lucide-react'],
    },
    server: { host: '127.0.0.1', port, hmr: port !== 0, watch: port === 0 ? null : undefined },
    plugins: [
      {
        name: 'prepared-canvases',
        transformIndexHtml: (html) => html.replace('/src/main.tsx', '/src/canvas/canvas-page.tsx'),
        configureServer({ middlewares }) {
          middlewares.use(express().use('/library', libraryFileRoutes({ libraryDir })));
        },
      },
    ],
  });
  await server.listen();
  const address = server.httpServer?.address() as AddressInfo;
  return {
    url: `http://127.0.0.1:${address.port}/`,
    async close() {
      await server.close();
      rmSync(cacheDir, { recursive: true, force: true });
    },
  };
}

if (import.meta.main) {
  const { url } = await serveCanvasPage(5199);
  for (const name of Object.keys(canvases)) console.log(`${url}?canvas=${name}`);
}
