import { chromium } from 'playwright-core';
import { serveCanvasPage } from './canvas-page.ts';

/** The canvas alone in a browser, with one of the prepared canvases: `canvas=inputs`. */
export async function openCanvasPage(query: string) {
  const server = await serveCanvasPage();
  const browser = await chromium.launch({
    executablePath: '/usr/bin/chromium',
    args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
  });
  const page = await browser.newPage({
    viewport: { width: 1200, height: 800 },
    reducedMotion: 'reduce',
  });
  await page.goto(`${server.url}?${query}`);
  await page.getByTestId('canvas-background').waitFor({ timeout: 60_000 });
  await page.evaluate('prepared = canvas.getDocument()');
  return {
    page,
    /** The canvas as it was at first, in far less time than the page takes to load. */
    async reset() {
      await page.keyboard.press('Escape');
      await page.evaluate('canvas.open(prepared)');
    },
    async close() {
      await browser.close();
      await server.close();
    },
  };
}
