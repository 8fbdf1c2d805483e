import { type BrowserContextOptions, chromium } from 'playwright-core';
import { findBrowser } from '../../sandbox/desktop/find-browser.ts';
import { serveCanvasPage } from './canvas-page.ts';
import { FEWER_PROCESSES, leaveOutBlur } from './plain-drawing.ts';

/** As the application's window is drawn on a machine without a graphics card. */
const DRAWN_BY_PROCESSOR = ['--disable-gpu-compositing', ...FEWER_PROCESSES];

export const launchBrowser = (drawing = DRAWN_BY_PROCESSOR) =>
  chromium.launch({
    executablePath: findBrowser(),
    args: [
      '--autoplay-policy=no-user-gesture-required',
      '--use-angle=swiftshader',
      '--enable-unsafe-swiftshader',
      '--disable-gpu-process-crash-limit',
      ...drawing,
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    ],
  });

/** The canvas alone in a browser, with one of the prepared canvases: `canvas=inputs`. */
export async function openCanvasPage(
  query: string,
  { initScript = '', ...options }: BrowserContextOptions & { initScript?: string } = {},
) {
  const server = await serveCanvasPage();
  const browser = await launchBrowser();
  const page = await browser.newPage({
    viewport: { width: 1200, height: 800 },
    reducedMotion: 'reduce',
    ...options,
  });
  await leaveOutBlur(page);
  await page.addInitScript(initScript);

  async function open(wanted: string) {
    await page.goto(`${server.url}?${wanted}`);
    await page.getByTestId('canvas-background').waitFor();
    await page.evaluate('prepared = canvas.getDocument()');
  }
  await open(query);

  return {
    page,
    open,
    /** The canvas as it was at first, in far less time than the page takes to load. */
    async reset() {
      await page.keyboard.press('Escape');
      await page.evaluate('canvas.open(prepared)');
      // A menu that is still fading would be taken for the next one.
      await page.waitForFunction('!document.querySelector("[role=menu]")');
    },
    async close() {
      await browser.close();
      await server.close();
    },
  };
}
